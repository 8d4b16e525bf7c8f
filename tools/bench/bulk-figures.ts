import { someBackend } from '../../renderer/testing/fake-backend'
import { done } from '../../renderer/testing/order-actions'
import { someOrders } from '../../renderer/testing/orders'
import { openStage } from '../../renderer/testing/stage'
import { classifyOrderLine } from '../../shared/orders/order-category'
import type { FigureGroup } from './figure'

const ORDERS = 500

const watch = `
  globalThis.tasks = [0]
  new PerformanceObserver((list) => tasks.push(...list.getEntries().map(({ duration }) => duration)))
    .observe({ type: 'longtask' })`

export const bulkFigures: FigureGroup = {
  /** Ticks 500 new orders and confirms them, while each store's new state arrives. */
  async bulk() {
    const stage = await openStage()
    const backend = someBackend()
    const { orders } = someOrders(backend.stores, ORDERS)
    for (const line of orders) {
      Object.assign(line, {
        productOrderStatus: 'PAYED',
        placingOrderAt: undefined,
        claimStatus: undefined,
        invoiceNo: undefined,
        unclearAction: undefined,
      })
      Object.assign(line, classifyOrderLine(line))
    }
    backend.orders = { ...backend.orders, orders }
    const screen = await stage.open({ backend, before: watch })
    screen.answer({
      actions: {
        async confirmMarketOrders(storeId, confirmed) {
          const lines = backend.orders.orders.map((line) =>
            line.storeId === storeId ? { ...line, placingOrderAt: Date.now() } : line,
          )
          backend.orders = { ...backend.orders, orders: lines }
          await screen.tell('orders', 'onUpdated', backend.orders)
          return done({ confirmed, failed: [], skipped: [] })
        },
      },
    })
    await screen.sees(`할 일 전체`)
    await screen.page.evaluate('new Promise((resolve) => setTimeout(resolve, 500))')
    await screen.page.evaluate('tasks.length = 1')
    await screen.press('전체 선택')
    await screen.press('일괄 발주확인')
    await screen.press(`${ORDERS}건 발주확인 진행`)
    await screen.sees(`처리 완료 · 성공 ${ORDERS}`)
    await screen.page.evaluate('new Promise((resolve) => setTimeout(resolve, 200))')
    const worst = Number(await screen.page.evaluate('Math.max(...tasks)'))
    await stage.close()
    return [{ name: 'bulk-500-orders-longest-task-over-50-ms', value: worst, unit: 'ms', goal: '0' }]
  },
}
