import type { Scene } from './scenes'
import { someOrders } from './orders'
import { someShop } from './shop'

export const orderScenes: Scene[] = [
  { name: 'work-board', go: (screen) => screen.sees('충전식 전동드릴') },
  {
    name: 'work-board-detail',
    async go(screen) {
      await screen.sees('이몽룡')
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
      const shop = someShop()
      const states = ['done', 'done', 'error', 'done', 'collecting', 'queued', 'queued', 'queued'] as const
      const startedAt = Date.now() - 48_000
      shop.orders.running = true
      shop.orders.progress = {
        startedAt,
        full: true,
        phase: 'stores',
        estimatedEndAt: startedAt + 160_000,
        stores: shop.stores.map(({ storeId, title, marketplaceType }, index) => ({
          storeId,
          title,
          market: marketplaceType,
          state: states[index] ?? 'queued',
          count: 84 - index * 17,
        })),
      }
      Object.assign(shop.orders.stores[2] ?? {}, { state: 'error' })
      return { shop }
    },
    go: (screen) => screen.sees('수집 오류'),
  },
  {
    name: 'work-board-all',
    options: () => {
      const shop = someShop()
      shop.orders = someOrders(shop.stores, 1000)
      return { shop }
    },
    async go(screen) {
      await screen.press('전체')
      await screen.press('발송기한')
      await screen.sees('발송기한 ↑')
    },
  },
  {
    name: 'work-board-trouble',
    options: () => {
      const shop = someShop({ stores: 40 })
      for (const store of shop.stores) store.convertedAt = Date.now()
      for (const [index, store] of shop.orders.stores.entries()) {
        if (index % 3 === 0) Object.assign(store, { state: 'error', message: '센터가 답하지 않습니다.' })
      }
      shop.orders.running = true
      shop.orders.progress = {
        startedAt: Date.now() - 100_000,
        full: true,
        phase: 'stores',
        stores: shop.stores.map(({ storeId, title, marketplaceType }, index) => ({
          storeId,
          title,
          market: marketplaceType,
          state: index < 12 ? 'done' : 'queued',
          count: index,
        })),
      }
      return { shop }
    },
    go: (screen) => screen.sees('다음 스토어 준비 중…'),
  },
  {
    name: 'work-board-empty',
    options: () => {
      const shop = someShop({ stores: 1 })
      shop.orders = { ...shop.orders, orders: [], collectedAt: undefined }
      return { shop }
    },
    go: (screen) => screen.sees('지금 처리할 주문이 없습니다 ✓'),
  },
]
