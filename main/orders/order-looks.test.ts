import { beforeEach, expect, test } from 'vitest'
import { MINUTE } from '../../shared/base/time'
import type { OrderLine } from '../../shared/orders/order-line'
import { someLine } from '../../shared/orders/some-line'
import type { StoreCollection } from '../../shared/orders/snapshot'
import type { MarketOrders } from '../market/orders/market-orders'
import { OrderLooks } from './order-looks'

const storeId = 's'
let now: number
let store: StoreCollection
let lines: OrderLine[]
/** What the marketplace shows of the lines that it is asked for. */
let shown: (asked: readonly OrderLine[]) => OrderLine[] | undefined
/** What was asked, one after another. */
let asked: string[]
let looks: OrderLooks

const line = (orderNo: string, productOrderNo: string, more: Partial<OrderLine> = {}) =>
  someLine({ storeId, orderNo, productOrderNo, productOrderStatus: 'PAYED', ...more })

beforeEach(() => {
  now = 100 * MINUTE
  store = { storeId, title: '', state: 'ok', collectedAt: now - 30 * MINUTE }
  lines = [
    line('whole', '1'),
    line('rest', '2'),
    line('rest', '3', { productOrderStatus: 'DELIVERING' }),
    line('part', '4'),
    line('part', '5'),
    line('unclear', '6'),
  ]
  shown = (some) =>
    some
      .filter(({ productOrderNo }) => productOrderNo !== '5')
      .map((one) => (one.orderNo === 'unclear' ? { ...one, isCancelUnclear: true } : one))
  asked = []
  const market: Pick<MarketOrders, 'look'> = {
    async look(_storeId, some) {
      asked.push(some.map(({ productOrderNo }) => productOrderNo).join())
      const orders = shown(some)
      return orders && { orders }
    },
  }
  looks = new OrderLooks({
    clock: { now: () => now },
    board: { current: { stores: [store], orders: lines }, see: () => false },
    marketOf: () => market,
    async readStore() {
      asked.push('the store')
      return true
    },
    readStoreLater() {},
  })
})

const look = async (...orderNos: string[]) => {
  const there = await looks.look(storeId, orderNos, 2 * MINUTE)
  return there && [...there]
}

test('an order is there when all that is to be sent of it still is, and is not asked for again at once', async () => {
  const all = ['whole', 'rest', 'part', 'unclear', 'unknown']
  expect(await look(...all)).toEqual(['whole', 'rest'])
  now += MINUTE
  expect(await look('rest')).toEqual(['rest'])
  expect(await look('part')).toEqual([])
  expect(asked).toEqual(['1,2,4,5,6'])
  now += MINUTE
  shown = () => []
  expect(await look('rest')).toEqual([])
  // The whole store was read.
  looks.forget(storeId)
  store.collectedAt = now
  expect(await look('rest')).toEqual(['rest'])
  expect(asked).toEqual(['1,2,4,5,6', '2'])
})

test('where orders are too far apart the store is read, and nobody is told anything when that is impossible', async () => {
  shown = () => undefined
  expect(await look('whole')).toEqual(['whole'])
  expect(asked).toEqual(['1', 'the store'])
  shown = () => {
    throw new Error('busy')
  }
  expect(await look('whole')).toBeUndefined()
  store.state = 'logged-out'
  expect(await look('whole')).toBeUndefined()
})
