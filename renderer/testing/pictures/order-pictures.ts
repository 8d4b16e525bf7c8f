/*
 * Pictures the board of orders and its settings, from a normal day to running, failing, empty and
 * logged-out collections. `options` shapes the orders, stores, alerts and lease of a fake backend,
 * and `collect` adds a run in progress to it. Since `collect` replaces the progress, details of
 * the run must be added after it. `go` then waits for the text that marks the state, and a few
 * entries first use the keyboard, a filter or a sort order.
 */
import type { CollectStoreRow } from '../../../shared/orders/collect-progress-record'
import type { Picture } from './pictures'
import { alertsOf } from '../attention'
import { someOrders } from '../orders'
import { type FakeBackend, someBackend } from '../fake-backend'

/** Makes a collection run since `startedAt`, with the given state of each store. */
function collect(
  { orders, stores }: FakeBackend,
  startedAt: number,
  rowOf: (index: number) => Pick<CollectStoreRow, 'state' | 'count'>,
) {
  // `rowOf` decides by position alone, so a caller can describe forty stores with one condition.
  const rows = stores.map(({ storeId, title, marketplaceType: market }, index) => ({
    storeId,
    title,
    market,
    ...rowOf(index),
  }))
  // Both flags are set along with the progress, so the snapshot does not claim to be idle while it
  // lists a run.
  orders.running = orders.full = true
  orders.progress = { startedAt, full: true, phase: 'stores', stores: rows }
}

export const orderPictures: Picture[] = [
  { name: 'work-board', go: (screen) => screen.sees('충전식 전동드릴') },
  {
    name: 'work-board-detail',
    async go(screen) {
      await screen.sees('이몽룡')
      // The order must be on the board before the keys are sent. They are awaited one by one:
      // three moves, then Enter to open what they reached.
      for (const key of ['j', 'j', 'j', 'Enter'] as const) await screen.page.keyboard.press(key)
      await screen.sees('연결된 발주 묶음 확인됨')
    },
  },
  {
    name: 'order-sheet',
    async go(screen) {
      await screen.press('주문정보')
      await screen.press('주문번호 복사')
      await screen.sees('복사됨')
    },
  },
  {
    name: 'work-board-collecting',
    options: () => {
      const backend = someBackend()
      const states = ['done', 'done', 'error', 'done', 'collecting'] as const
      // Kept in a variable so that start and estimated end count from the same moment: 48 seconds
      // have passed and 160 are expected, which leaves 112.
      const startedAt = Date.now() - 48_000
      // Positions beyond the five listed states fall back to 'queued'.
      collect(backend, startedAt, (index) => ({ state: states[index] ?? 'queued', count: 84 - index * 17 }))
      // Must follow `collect`, which creates the progress object. Put before it, the estimate
      // would be lost when the progress is replaced.
      Object.assign(backend.orders.progress ?? {}, { estimatedEndAt: startedAt + 160_000 })
      // Position 2 is also the row with 'error' in the run above, so the store and its progress
      // row agree.
      Object.assign(backend.orders.stores[2] ?? {}, { state: 'error' })
      return { backend }
    },
    go: (screen) => screen.sees('수집 오류'),
  },
  {
    name: 'work-board-all',
    options: () => {
      const backend = someBackend()
      backend.orders = someOrders(backend.stores, 1000)
      return { backend }
    },
    async go(screen) {
      await screen.press('전체')
      // One press on the column head sorts by the shipping deadline, and the arrow awaited next
      // shows that the order took effect.
      await screen.press('발송기한')
      await screen.sees('발송기한 ↑')
    },
  },
  {
    name: 'work-board-trouble',
    options: () => {
      const backend = someBackend({ stores: 40 })
      for (const store of backend.stores) store.convertedAt = Date.now()
      for (const [index, store] of backend.orders.stores.entries()) {
        // Fails the collections at positions 0, 3, 6 and so on, with the message they show.
        if (index % 3 === 0) Object.assign(store, { state: 'error', message: '센터가 답하지 않습니다.' })
      }
      // Twelve stores are done and the other 28 wait, with none being collected. This gap between
      // two stores is what the awaited text about preparing the next one describes.
      collect(backend, Date.now() - 100_000, (index) => ({
        state: index < 12 ? 'done' : 'queued',
        count: index,
      }))
      backend.loginAlerts = { cards: alertsOf(backend), progress: { current: 2, total: 14 } }
      return { backend }
    },
    go: (screen) => screen.sees('다음 스토어 준비 중…'),
  },
  {
    name: 'work-board-empty',
    options: () => {
      const backend = someBackend({ stores: 1 })
      // Replaces only the list of orders; the store and its collection stay, so the board is empty
      // because the work is done.
      backend.orders = { ...backend.orders, orders: [] }
      return { backend }
    },
    go: (screen) => screen.sees('지금 처리할 주문이 없습니다 ✓'),
  },
  {
    // A second computer, or one that was set up anew.
    name: 'work-board-logged-out',
    options: () => {
      const backend = someBackend()
      // Without stores in the snapshot nothing has ever been collected here, unlike the empty
      // board above. The alert flag and the lease of another computer complete that state.
      backend.orders = { running: false, lookbackDays: 30, orders: [], stores: [], manualOnly: true }
      backend.loginAlerts = { cards: [], isLoggedOut: true }
      Object.assign(backend.lease, {
        owner: false,
        isOwner: false,
        ownerDeviceId: 'x',
        ownerLabel: '가게 노트북',
      })
      return { backend }
    },
    go: (screen) => screen.sees('스토어에 로그인하면 주문을 가져옵니다'),
  },
  {
    name: 'order-settings',
    async go(screen) {
      await screen.press('주문 설정')
      await screen.sees('받을 휴대폰 번호')
    },
  },
  {
    name: 'order-settings-by-store',
    options: () => {
      const backend = someBackend({ stores: 40 })
      // Names one store as switched off and leaves the other 39 out. This single exception is
      // enough for the setting to read as on for some stores only.
      backend.settings.autoInvoiceStores = { 'store-2': false }
      return { backend }
    },
    async go(screen) {
      await screen.press('주문 설정')
      await screen.sees('일부 스토어만 켜짐')
    },
  },
]
