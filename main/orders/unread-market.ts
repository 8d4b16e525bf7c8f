import type { Clock } from '../base/clock'
import type { MarketOrders } from '../market/market-orders'

/** For a marketplace whose orders can't be read yet. Its stores count as skipped, so they are not retried. */
export const unreadMarket = (clock: Pick<Clock, 'now'>): MarketOrders => ({
  groupOf: ({ storeId }) => storeId,
  async collectSlotStores(stores, run) {
    for (const store of stores) {
      run.started(store)
      const { storeId, title } = store
      const message = '아직 준비 중인 기능입니다.'
      run.finished({
        store: { storeId, title, state: 'skipped', message, collectedAt: clock.now() },
        orders: [],
      })
    }
  },
})
