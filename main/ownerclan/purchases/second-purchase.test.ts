import { expect, test } from 'vitest'
import { CREATE, orderingSetup, TOWEL } from '../../../tools/testing/ordering-setup'

const { api, warehouse, shop, boughtElsewhere } = orderingSetup()

test('of two people who buy an order at the same moment one does, and both computers know it', async () => {
  const shops = [shop(), shop('other.json')]
  // Until then both have looked, and neither has bought.
  api.fail('POST /v1/graphql SimulateCreateOrder', { delayMs: 300 })
  const results = await Promise.allSettled(shops.map(({ ordering, order }) => ordering.place(order)))
  expect(api.calls(CREATE)).toHaveLength(2)
  const [bought, ...more] = warehouse.boughtFor('order-1').filter(({ status }) => status === 'paid')
  expect(more).toEqual([])
  const ids = [bought?.key]
  expect(results.toSorted((one, other) => (one.status < other.status ? -1 : 1))).toEqual([
    { status: 'fulfilled', value: expect.objectContaining({ purchaseIds: ids }) },
    { status: 'rejected', reason: expect.objectContaining({ code: 'OC_ALREADY_PLACED' }) },
  ])
  for (const { ordering, order } of shops) {
    expect(ordering.purchases(order)).toMatchObject([{ state: 'placed', purchaseIds: ids }])
  }
})

interface Bought {
  what: string
  when?: 'before' | 'change'
  /** Only this item. */
  item?: string
  /** Each of our lines is a purchase of its own. */
  split?: true
  packed?: true
  /** Our purchase is for one of two lines that need this same item. */
  alike?: true
  unpaid?: true
  /** It doesn't say for which order it is. */
  unnamed?: true
  /** The list shows new purchases late, and the answer to our cancellation is lost. */
  slow?: true
  /** What has become of our purchases. */
  left: string[]
  told?: string
}
test.each<Bought>([
  { what: 'the same, but later', when: 'change', left: ['paid'] },
  { what: 'another product', item: 'W3K7M02', left: ['paid'] },
  { what: 'the same for another line', item: 'W0A1B2E', alike: true, left: ['paid'] },
  { what: 'the same without paying', unpaid: true, left: ['paid'] },
  { what: 'the same, and names no order', unnamed: true, left: ['paid'], told: '두 번 주문된 상품이면' },
  { what: 'one of our two purchases', item: 'W0A1B2E', split: true, left: ['cancelled', 'paid'] },
  { what: 'a part of our purchase', item: 'W0A1B2E', left: ['paid'], told: '오너클랜에서 취소하세요' },
  { what: 'the same', slow: true, left: ['cancelled'], told: '이미 오너클랜에 발주된 상품주문입니다.' },
  { what: 'the same, and ours is packed already', packed: true, left: ['preparing'], told: '주문 OC1002' },
])('somebody else buys $what at the same moment', async (bought) => {
  const { when = 'before', item, split, packed, alike, unpaid, unnamed, slow, left, told } = bought
  const { ordering, order, sheet } = shop()
  if (alike) {
    for (const product of sheet.products) Object.assign(product, TOWEL)
    order.productOrderNos.pop()
  }
  if (split) warehouse.item('W0A1B2C').sender = 'other'
  const others = new Set<unknown>()
  const buy = () => {
    for (const purchase of boughtElsewhere(sheet, unnamed ? '' : 'order-1', item)) {
      purchase.products = purchase.products.filter(({ itemKey }) => itemKey === (item ?? itemKey))
      if (unpaid) warehouse.advance(purchase, 'placed')
      others.add(purchase)
    }
  }
  api.fail(CREATE, { [when]: buy })
  const own = () => warehouse.purchases.filter((purchase) => !others.has(purchase))
  const pack = () => own().forEach((purchase) => warehouse.advance(purchase, 'preparing'))
  if (packed) api.fail('POST /v1/graphql CancelOrder', { before: pack })
  if (slow) {
    const withoutNew = ({ data }: any) => void (data.allOrders.edges = [])
    api.fail('POST /v1/graphql allOrders', { skip: 1, times: 1, change: withoutNew })
    api.fail('POST /v1/graphql CancelOrder', { carriedOut: true, ending: 'dropped' })
  }
  const placing = ordering.place(order)
  if (told) await expect(placing).rejects.toThrow(told)
  const rest = told ? [] : (await placing).purchaseIds
  expect(own().map(({ status }) => status)).toEqual(left)
  if (!told) expect(own().flatMap(({ status, key }) => (status === 'paid' ? [key] : []))).toEqual(rest)
})
