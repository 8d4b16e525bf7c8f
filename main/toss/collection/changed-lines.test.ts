import { expect, test } from 'vitest'
import { tossOrderLine } from '../../../shared/toss/orders'
import { readChanged } from './changed-lines'

const store = { storeId: 's', title: '하나생활 토스점' }
const ordered = {
  orderId: 7,
  orderProductStatus: '상품준비중',
  orderedAt: '2026-03-14T09:00:00',
  quantity: 3,
}
const lines = [1, 2].map((orderProductId) => tossOrderLine(store, { ...ordered, orderProductId }))
const now = Date.parse('2026-03-15T12:00:00+09:00')

test('a list that names a line twice shows nothing of the other one', async () => {
  const shipped = { ...ordered, orderProductId: 1, orderProductStatus: '배송중' }
  const call = async () => ({ results: [shipped, shipped], paging: {} })
  const { lines: found } = await readChanged({ call }, { action: 'dispatch', storeId: 's', lines, now })
  expect(found.map(({ productOrderNo }) => productOrderNo)).toEqual(['1'])
})

test('pieces that were cancelled before do not show that the latest request is approved', async () => {
  const claim = (id: number, status: string, orderProductId: number) => ({
    id,
    status,
    requestedDt: `2026-03-14T1${id}:00:00`,
    order: { id: 7, orderProductId },
  })
  const claims = [claim(1, 'COMPLETED', 1), claim(2, 'REQUESTED', 1), claim(3, 'COMPLETED', 2)]
  const call = async () => ({ claims, paging: { hasNext: false } })
  const { lines: found } = await readChanged({ call }, { action: 'cancel', storeId: 's', lines, now })
  expect(found.map(({ productOrderNo }) => productOrderNo)).toEqual(['2'])
})
