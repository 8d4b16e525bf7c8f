import { someBackend } from '../../renderer/testing/fake-backend'
import { done } from '../../renderer/testing/order-actions'
import { someOrders } from '../../renderer/testing/orders'
import { openStage } from '../../renderer/testing/stage'
import { classifyOrderLine } from '../../shared/orders/order-category'
import type { FigureGroup } from './figure'

const ORDERS = 500

interface TraceEvent {
  name: string
  /** Of the thread's own work, in microseconds: a busy machine makes a task longer, but not this. */
  tdur?: number
  pid: number
  tid: number
}

/** The longest task of the page's main thread, in milliseconds. */
function longestTask(trace: Uint8Array): number {
  const { traceEvents }: { traceEvents: TraceEvent[] } = JSON.parse(new TextDecoder().decode(trace))
  const page = traceEvents.find(({ name }) => name === 'FunctionCall')
  const tasks = traceEvents.filter(
    ({ name, pid, tid }) => name === 'RunTask' && pid === page?.pid && tid === page.tid,
  )
  if (tasks.length === 0) throw new Error('The trace has no tasks')
  return Math.max(...tasks.map(({ tdur = 0 }) => tdur)) / 1000
}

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
    const screen = await stage.open({ backend })
    screen.answer({
      actions: {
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
    await screen.page.evaluate('new Promise((resolve) => setTimeout(resolve, 500))')
    await screen.page.tracing.start({
      categories: ['devtools.timeline', 'disabled-by-default-devtools.timeline'],
    })
    await screen.press('전체 선택')
    await screen.press('일괄 발주확인')
    await screen.press(`${ORDERS}건 발주확인 진행`)
    await screen.sees(`처리 완료 · 성공 ${ORDERS}`)
    await screen.page.evaluate('new Promise((resolve) => setTimeout(resolve, 200))')
    const trace = await screen.page.tracing.stop()
    if (trace === undefined) throw new Error('There is no trace')
    await stage.close()
    return [
      {
        name: 'bulk-500-orders-longest-task',
        value: longestTask(trace),
        unit: 'ms of work',
        goal: 'within 50',
      },
    ]
  },
}
