/*
 * Measures the longest task in the page while a person confirms many orders at once. The backend's
 * orders are first made confirmable, then handed to the page, whose calls are answered by a
 * handler that sends a changed board before each answer. The measurement spans everything from
 * ticking the orders to the final message.
 */
import { someBackend } from '../../../renderer/testing/fake-backend'
import { done } from '../../../renderer/testing/order-actions'
import { someOrders } from '../../../renderer/testing/orders'
import { openStage } from '../../../renderer/testing/stage'
import { classifyOrderLine } from '../../../shared/orders/order-category'
import type { FigureGroup } from '../figure'
import { longestTask } from '../page-tasks'

const ORDERS = 500

export const bulkFigures: FigureGroup = {
  /** Ticks 500 new orders and confirms them, while each store's new state arrives. */
  async bulk() {
    const stage = await openStage()
    const backend = someBackend()
    const { orders } = someOrders(backend.stores, ORDERS)
    // Random orders come in many states, so these fields are reset to make all 500 confirmable.
    // Classifying has to follow, since it works from the line as it then stands.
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
    const screen = await stage.open({ backend })
    screen.answer({
      actions: {
        // Changes the board inside the page and announces it before the answer returns, so the
        // page redraws once for each store while the action is still running.
        async confirmMarketOrders(storeId, confirmed) {
          await screen.page.evaluate(`{
            const orders = board.orders.map((line) =>
              line.storeId === '${storeId}' ? { ...line, placingOrderAt: Date.now() } : line)
            globalThis.board = { ...board, orders }
            tellPage('orders:updated', board)
          }`)
          return done({ confirmed, failed: [], skipped: [] })
        },
      },
    })
    await screen.sees(`할 일 전체`)
    // Sent here only once: the page would need longer to read it than to show it.
    await screen.page.evaluate(`globalThis.board = ${JSON.stringify(backend.orders)}`)
    const longest = await longestTask(screen.page, async () => {
      await screen.press('전체 선택')
      await screen.press('일괄 발주확인')
      // The button and the message below both name 500, so the run gets through only if all orders
      // were ticked and confirmed.
      await screen.press(`${ORDERS}건 발주확인 진행`)
      await screen.sees(`처리 완료 · 성공 ${ORDERS}`)
    })
    await stage.close()
    return [
      {
        name: 'bulk-500-orders-longest-task',
        value: longest,
        unit: 'ms of work',
        goal: 50,
      },
    ]
  },
}
