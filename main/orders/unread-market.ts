import type { Clock } from '../base/clock'
import type { MarketOrders } from '../market/market-orders'

/** For a marketplace whose orders cannot be read yet: its stores are passed over, and nobody tries again for them. */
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
