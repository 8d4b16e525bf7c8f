import { expect, test } from 'vitest'
import type { OrderLine } from '../../shared/orders/order-line'
import {
  type FirstOrders,
  type OrdersUpdate,
  updatedOrders,
  wholeOrders,
} from '../../shared/orders/orders-update'
import { someLine } from '../../shared/orders/some-line'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { OrderBoard } from './order-board'
import { LINES_AT_ONCE, PublishedOrders } from './published-orders'
import { noSupplier } from './supplier'

/** What the page gets has been written and read as JSON. */
const arrived = <Data>(data: Data): Data => JSON.parse(JSON.stringify(data))

/** A board with a page that knows only what it is told. */
function watched() {
  const bought = new Set<string>()
  const sent: OrdersUpdate[] = []
  let page: (OrdersSnapshot & { number?: number }) | undefined
  const published = new PublishedOrders({
    current: () => board.current,
    emit(update) {
      sent.push(update)
      if (page?.number === undefined || page.number + 1 !== update.number) return
      page = { ...updatedOrders(page, arrived(update)), number: update.number }
    },
  })
  const board: OrderBoard = new OrderBoard({
    clock: { now: () => 7 },
    supplier: noSupplier,
    mark(line) {
      line.autoOrder = bought.has(line.productOrderNo) ? { state: 'placed', at: 7 } : undefined
    },
    changed: published.changed,
    publish: published.tell,
  })
  const read = (storeId: string, numbers: readonly number[], state: 'ok' | 'error' = 'ok') => {
    const orders = numbers.map((number) =>
      someLine({ storeId, orderNo: String(number), productOrderNo: String(number) }),
    )
    board.accept({ store: { storeId, title: '', state }, orders }, true)
    board.publish()
  }
  return {
    board,
    read,
    buy: (...numbers: string[]) => {
      for (const number of numbers) bought.add(number)
      board.layOver()
    },
    open: async () => {
      const get = async (): Promise<FirstOrders> => arrived(published.get())
      page = await wholeOrders(get, async (...part) => arrived(published.getMore(...part)))
    },
    page: () => ({ ...page, number: undefined }),
    /** The lines that have been sent since the last call. */
    sent: () =>
      sent
        .splice(0)
        .flatMap(({ orders, earlier = [] }) =>
          [...orders, ...earlier].flatMap((part) => ('storeId' in part ? part.productOrderNo : [])),
        ),
  }
}

const numbers = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => from + index)

test('the page has the whole board, and is sent only the lines that are others now', async () => {
  const { board, read, buy, open, page, sent } = watched()
  read('a', numbers(0, 5))
  read('b', numbers(10, 15))
  await open()
  sent()
  const steps: [work: () => void, lines: string[]][] = [
    [() => read('a', numbers(0, 5)), []],
    [() => read('a', [0, 2, 3, 4, 5]), ['5']],
    [() => buy('3', '12'), ['12', '3']],
    [() => buy('3'), []],
    [() => board.confirm('b', ['10', '11']), ['10', '11']],
    // What a store showed is still to be seen when it can't be read.
    [() => read('b', [], 'error'), []],
    [() => read('b', [14, 13, 16]), ['16']],
    [() => board.clearStore('a', true), []],
  ]
  for (const [work, lines] of steps) {
    work()
    expect(sent()).toEqual(lines)
    expect(page()).toEqual({ ...board.current, number: undefined })
  }
})

test('a long board arrives whole, and is followed from then on', async () => {
  const { board, read, buy, open, page, sent } = watched()
  read('a', numbers(0, LINES_AT_ONCE))
  read('b', numbers(LINES_AT_ONCE, 2 * LINES_AT_ONCE + 1))
  await open()
  expect(page()).toEqual({ ...board.current, number: undefined })
  buy('1', String(2 * LINES_AT_ONCE))
  const lines: OrderLine[] = page().orders ?? []
  expect(lines.filter(({ autoOrder }) => autoOrder).map(({ productOrderNo }) => productOrderNo)).toEqual([
    '1',
    String(2 * LINES_AT_ONCE),
  ])

  sent()
  // The supplier's list of purchases concerns all lines at once, and one message holds only so many.
  buy(...lines.map(({ productOrderNo }) => productOrderNo))
  expect(sent()).toEqual([])
  expect(page().orders, 'the page takes no update that lacks something').toEqual(lines)
  await open()
  expect(page()).toEqual({ ...board.current, number: undefined })
})
