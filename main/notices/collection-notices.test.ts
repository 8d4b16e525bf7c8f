import { expect, test } from 'vitest'
import type { OrderLine } from '../../shared/orders/order-line'
import { someLine } from '../../shared/orders/some-line'
import type { StoreCollection } from '../../shared/orders/snapshot'
import { newsIn, OrderMemory, popupsOf } from './collection-notices'

type State = StoreCollection['state']
const collected = (orders: OrderLine[], state: State = 'ok', storeId = 's1') => ({
  stores: [{ storeId, title: storeId, state, collectedAt: 1 }],
  orders,
})
const lineOf = (productOrderNo: string, purchase: 'ordered' | 'not-ordered' | 'error' = 'ordered') =>
  someLine({
    storeId: 's1',
    orderNo: productOrderNo,
    productOrderNo,
    ownerclan: { state: purchase, links: [], linkCount: 0 },
  })

/** What the last of these collections tells the seller. */
function told(...collections: ReturnType<typeof collected>[]) {
  const memory = new OrderMemory()
  let title: string | undefined
  for (const [index, next] of collections.entries()) {
    const before = memory.compareWith(collections[index - 1], next)
    memory.remember(next)
    title = before && popupsOf(newsIn(before, next), next)[0]?.title
  }
  return title
}

const [a, b] = [lineOf('a'), lineOf('b')]
const returned = someLine({
  ...b,
  productOrderStatus: 'DELIVERED',
  claimStatus: 'RETURN_REQUEST',
  section: 'claim',
})
test.each([
  ['the first collection', [collected([a])], undefined],
  ['a new order', [collected([a]), collected([a, b])], '코벨라 · 새 주문 1건'],
  [
    'a new order without a purchase',
    [collected([a]), collected([a, lineOf('b', 'not-ordered')])],
    '코벨라 · 새 주문 1건 · OC 미발주 1건',
  ],
  ['goods that come back after weeks', [collected([a]), collected([a, returned])], undefined],
  [
    'a purchase that was cancelled',
    [collected([a]), collected([lineOf('a', 'not-ordered')])],
    '코벨라 · OC 미발주 1건',
  ],
  ['a store that comes back', [collected([a]), collected([], 'error'), collected([a])], undefined],
  [
    'a store that comes back with a new order',
    [collected([a]), collected([], 'logged-out'), collected([a, b])],
    '코벨라 · 새 주문 1건',
  ],
  ['a store that was never read', [collected([], 'error'), collected([a, b])], undefined],
  [
    'a supplier that answers again',
    [
      collected([lineOf('a', 'not-ordered')]),
      collected([lineOf('a', 'error')]),
      collected([lineOf('a', 'not-ordered')]),
    ],
    undefined,
  ],
  [
    'a supplier that answers for the first time',
    [collected([lineOf('a', 'error')]), collected([lineOf('a', 'not-ordered')])],
    undefined,
  ],
])('%s', (_, collections, expected) => {
  expect(told(...collections)).toBe(expected)
})
