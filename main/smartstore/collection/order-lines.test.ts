import { expect, test } from 'vitest'
import type { DeliveryRow, OrderRow } from '../../../in-page/order-page'
import { normalize } from './order-lines'

const store = { storeId: 's1', title: '하나생활마켓' }
const order = (productOrderNo: string, change: OrderRow = {}): OrderRow => ({
  orderNo: 'o1',
  productOrderNo,
  orderDateTime: 1000,
  productName: '수건',
  orderQuantity: 2,
  productOrderStatus: 'PAYED',
  receiverName: '주문서의 이름',
  claimStatus: null,
  productOptionContents: '',
  ...change,
})
const delivery = (productOrderNo: string, change: DeliveryRow = {}): DeliveryRow => ({
  productOrderNo,
  receiverName: '김다솜',
  receiverTelNo1: '010-0000-0000',
  productPayAmt: 10_000,
  settlementExpectAmt: 9000,
  payCommissionAmt: -374,
  deliveryFeeAmt: '3000',
  deliveryFeeDiscountAmt: 0,
  deliveryBundleGroupSeq: 7,
  payDateTime: '2000',
  placingOrderDateTime: null,
  dispatchDueDateTime: 0,
  ...change,
})

test('the fee of a parcel is earned once, by its first line that the buyer keeps', () => {
  const orders = [
    order('1', { productOrderStatus: 'CANCELED' }),
    order('2', { productOrderStatus: 'RETURNED' }),
    order('3'),
    order('4'),
    order('5', { orderNo: 'o2', productOrderStatus: 'RETURNED' }),
  ]
  const deliveries = ['1', '2', '3', '4', '5'].map((number) => delivery(number))
  const lines = normalize(store, { orders, deliveries }).orders
  expect(lines.map(({ deliveryFee }) => deliveryFee)).toEqual([undefined, undefined, 3000, undefined, 3000])
  expect(lines.map(({ settlementAmount }) => settlementAmount)).toEqual([9000, 9000, 11_888, 9000, 11_888])
})

test.each([
  [3, 'Y', true],
  [3, 'N', undefined],
  [1, 'Y', undefined],
])(
  'a claim on a line of %i pieces may be about some of them only: %s',
  (orderQuantity, quantityClaimYn, isPart) => {
    const row = order('1', { claimStatus: 'CANCEL_REQUEST', orderQuantity, quantityClaimYn })
    expect(normalize(store, { orders: [row], deliveries: [] }).orders[0]?.isPartClaim).toBe(isPart)
  },
)

test('an order gets one sheet with all that is still to be sent or decided, and each product once', () => {
  const orders = [
    order('1', { productOrderStatus: 'DELIVERED' }),
    order('2', { claimStatus: 'CANCEL_REQUEST' }),
    order('3'),
    // The same again: the list moved on while its pages were turned.
    order('2', { claimStatus: 'CANCEL_REQUEST' }),
    order('5', { orderNo: 'o2', productOrderStatus: 'DELIVERED' }),
  ]
  const read = normalize(store, { orders, deliveries: [delivery('2'), delivery('3')] })
  expect(read.orders.map(({ productOrderNo, category }) => [productOrderNo, category])).toEqual([
    ['1', '배송완료'],
    ['2', '취소요청'],
    ['3', '신규주문'],
    ['5', '배송완료'],
  ])
  expect(read.sheets).toMatchObject([
    { orderNo: 'o1', receiverName: '김다솜', products: [{ productOrderNo: '2' }, { productOrderNo: '3' }] },
  ])
})

test('an order whose lines go to two addresses gets no sheet', () => {
  const orders = ['1', '2'].flatMap((orderNo) => [
    order(`${orderNo}1`, { orderNo }),
    order(`${orderNo}2`, { orderNo }),
    order(`${orderNo}3`, { orderNo }),
  ])
  const deliveries = [
    delivery('12'),
    delivery('13', { receiverDisplayBaseAddress: '가온특별시 나래구 다솜로 12' }),
    delivery('22'),
    delivery('23'),
  ]
  const { sheets } = normalize(store, { orders, deliveries })
  // What is known of no receiver goes with the rest.
  expect(
    sheets.map(({ orderNo, receiverTelNo1, products }) => [orderNo, receiverTelNo1, products.length]),
  ).toEqual([['2', '010-0000-0000', 3]])
})

test('a line stands without its delivery row, and values that are none are left out', () => {
  const [far, near] = normalize(store, {
    orders: [order('1', { orderDateTime: null }), order('2')],
    deliveries: [delivery('2', { productPayAmt: null })],
  }).orders
  expect(far).toEqual({
    storeId: 's1',
    storeTitle: '하나생활마켓',
    orderNo: 'o1',
    productOrderNo: '1',
    orderedAt: 0,
    productName: '수건',
    quantity: 2,
    receiverName: '주문서의 이름',
    productOrderStatus: 'PAYED',
    category: '신규주문',
    section: 'action',
  })
  expect(near).toMatchObject({ paidAt: 2000, orderedAt: 1000 })
  expect(near?.dispatchDueAt ?? near?.placingOrderAt ?? near?.amount).toBeUndefined()
})
