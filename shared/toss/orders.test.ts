import { expect, test } from 'vitest'
import { someLine } from '../orders/some-line'
import {
  type TossClaimType,
  type TossOrderRow,
  tossClaimLine,
  tossConfirmation,
  tossDeliveryCompany,
  tossOrderLine,
  tossOrderSheet,
} from './orders'
import { tossSettlementAmount } from './settlement'

const store = { storeId: 's', title: '하나생활 토스점' }
const ORDERED = Date.parse('2026-03-15T00:30:00Z')

const row = (more: TossOrderRow = {}): TossOrderRow => ({
  orderId: 700100,
  orderProductId: 900100,
  orderProductStatus: '결제완료',
  orderedAt: '2026-03-15T09:30:00',
  paidAt: null,
  shippingDeadlineAt: '2026-03-18T23:59:59',
  productName: '수납함',
  optionName: '흰색',
  quantity: 2,
  ordererName: '김하나',
  receiverName: '김하나',
  receiverPhone: '010-0000-5678',
  zipCode: '99001',
  address: '가온특별시 나래구 다솜로 12',
  detailAddress: '101호',
  shippingNote: '문 앞',
  productManagementCode: 'QV_W1A2B3C',
  productItemManagementCode: 'W1A2B3C-1',
  price: 10000,
  deliveryFee: 3000,
  appliedFeeRate: { rate: 8 },
  deliveryCompany: null,
  shippingTrackingNumber: null,
  ...more,
})

test('a row becomes a line with its fees and what is left for the seller', () => {
  expect(tossOrderLine(store, row())).toEqual({
    storeId: 's',
    storeTitle: '하나생활 토스점',
    orderNo: '700100',
    productOrderNo: '900100',
    orderedAt: ORDERED,
    paidAt: ORDERED,
    dispatchDueAt: Date.parse('2026-03-18T14:59:59Z'),
    productName: '수납함',
    option: '흰색',
    quantity: 2,
    ordererName: '김하나',
    receiverName: '김하나',
    receiverTelNo1: '010-0000-5678',
    sellerProductCode: 'QV_W1A2B3C',
    productOrderStatus: 'PAYED',
    deliveryOrderStatus: 'DISPATCH_WAITING',
    amount: 10000,
    deliveryFee: 3000,
    appliedFeeRate: 8,
    settlementAmount: 11691,
    category: '신규주문',
    section: 'action',
  })
})

test.each<[string, TossOrderRow, object]>([
  ['confirmed', { orderProductStatus: '상품준비중' }, { placingOrderAt: ORDERED, category: '발송대기' }],
  ['late', { orderProductStatus: '발송지연' }, { placingOrderAt: ORDERED, productOrderStatus: 'PAYED' }],
  [
    'confirmed at an unknown time',
    { orderProductStatus: '상품준비중', orderedAt: 'soon' },
    { placingOrderAt: 1, orderedAt: 0, paidAt: undefined },
  ],
  [
    'on its way',
    { orderProductStatus: '배송중', shippingTrackingNumber: 601234, deliveryCompanyCode: 'CJ' },
    { deliveryOrderStatus: 'DELIVERING', invoiceNo: '601234', deliveryCompanyName: 'CJ', section: 'done' },
  ],
  ['cancelled', { orderProductStatus: '결제취소' }, { productOrderStatus: 'CANCELED', paidAt: undefined }],
  ['a status that we do not know', { orderProductStatus: '발송기한초과' }, { category: '기타' }],
  ['without a fee rate', { appliedFeeRate: null }, { settlementAmount: undefined, amount: 10000 }],
  ['of another time zone', { orderedAt: '2026-03-15T09:30:00Z' }, { orderedAt: ORDERED + 9 * 3_600_000 }],
])('a row that is %s', (_, more, expected) => {
  expect(tossOrderLine(store, row(more))).toMatchObject(expected)
})

test('the fee of a parcel counts on one of its lines', () => {
  expect(tossOrderLine(store, row(), false)).toMatchObject({ deliveryFee: undefined, settlementAmount: 8790 })
})

test.each([
  ['no fee for the sale', { price: 10000, feeRate: 0 }, 9670],
  ['a half is rounded up', { price: 50, feeRate: 7 }, 45],
  ['no price', { price: undefined, feeRate: 8 }, undefined],
])('what is left: %s', (_, sale, expected) => {
  expect(tossSettlementAmount(sale)).toBe(expected)
})

const claim = (status: string, more = {}) => ({
  id: 5001,
  status,
  requestReason: '단순 변심',
  requestDetailReason: '',
  order: { id: 700100, orderProductId: 900100, createdDt: '2026-03-15T09:30:00', price: 10000 },
  product: { name: '수납함', optionName: '흰색', quantity: 1 },
  ...more,
})

test.each<[TossClaimType, string, string, string, string]>([
  ['CANCEL', 'REQUESTED', 'CANCEL_REQUEST', 'PAYED', '취소요청'],
  ['CANCEL', 'CREATED', 'CLAIM_UNKNOWN', 'PAYED', '클레임'],
  ['CANCEL', 'COLLECTING', 'CLAIM_UNKNOWN', 'PAYED', '클레임'],
  ['CANCEL', 'COMPLETED', 'CANCEL_DONE', 'CANCELED', '취소완료'],
  ['CANCEL', 'REJECTED_REQUEST', 'CANCEL_REJECT', 'DELIVERED', '배송완료'],
  ['RETURN', 'REQUESTED', 'RETURN_REQUEST', 'DELIVERED', '반품요청'],
  ['RETURN', 'COLLECTED', 'RETURN_COLLECTED', 'DELIVERED', '반품요청'],
  ['RETURN', 'DELIVERING', 'CLAIM_UNKNOWN', 'DELIVERED', '클레임'],
  ['RETURN', 'CANCELLED_ORDER', 'RETURN_DONE', 'RETURNED', '반품완료'],
  ['EXCHANGE', 'DELIVERING', 'EXCHANGE_DELIVERING', 'DELIVERED', '교환요청'],
  ['EXCHANGE', 'REVOKED_REQUEST', 'EXCHANGE_REJECT', 'DELIVERED', '배송완료'],
])('a %s in the step %s without an order row', (type, status, claimStatus, productOrderStatus, category) => {
  expect(tossClaimLine(store, type, claim(status))).toMatchObject({
    orderNo: '700100',
    productOrderNo: '900100',
    orderedAt: ORDERED,
    productName: '수납함',
    amount: 10000,
    claimReason: '단순 변심',
    claimStatus,
    productOrderStatus,
    category,
  })
})

test('a claim keeps what is known of its line', () => {
  const base = someLine({ productOrderStatus: 'DELIVERING', invoiceNo: '1234', deliveryFee: 3000, amount: 5 })
  const reasons = { requestReason: '', requestDetailReason: '깨졌어요' }
  expect(tossClaimLine(store, 'RETURN', claim('REQUESTED', reasons), base)).toMatchObject({
    productOrderStatus: 'DELIVERING',
    invoiceNo: '1234',
    deliveryFee: 3000,
    amount: 5,
    claimReason: '깨졌어요',
    section: 'claim',
  })
})

test.each(['PAYED', 'DELIVERING'])(
  'the pieces that were not cancelled stay what they are: %s',
  (productOrderStatus) => {
    const base = someLine({ productOrderStatus, quantity: 2 })
    expect(tossClaimLine(store, 'CANCEL', claim('COMPLETED'), base)).toMatchObject({
      productOrderStatus,
      claimStatus: 'CANCEL_DONE',
      category: base.category,
      section: base.section,
    })
  },
)

test('the sheet names the receiver, and the option by its own code', () => {
  expect(tossOrderSheet('s', row({ receiverName: null }))).toMatchObject({
    marketplaceType: 'toss',
    receiverName: '',
    receiverTelNo1: '010-0000-5678',
    receiverIntegratedAddress: '가온특별시 나래구 다솜로 12 101호',
    productOrderMemo: '문 앞',
    products: [{ productOrderNo: '900100', option: '흰색', productItemManagementCode: 'W1A2B3C-1' }],
  })
})

test.each([
  ['written in another way', ['롯데택배', 'CJ 대한통운㈜'], 'CJ 대한통운㈜'],
  ['listed twice', ['CJ대한통운', 'CJ 대한통운'], undefined],
  ['missing', ['롯데택배'], undefined],
])('a courier that is %s', (_, names, expected) => {
  expect(
    tossDeliveryCompany(
      'CJGLS',
      names.map((name) => ({ name })),
    ),
  ).toBe(expected)
  expect(tossDeliveryCompany('nobody', [{ name: 'nobody' }])).toBeUndefined()
})

const REFUSED = { orderProductId: 2, failReason: '취소된 주문입니다.' }
const UNCLEAR = expect.stringContaining('결과를 확인하지 못했습니다')
test.each<[string, { failures: unknown[]; totalCount?: number }, string[], unknown[]]>([
  ['all', { failures: [], totalCount: 3 }, ['1', '2', '3'], []],
  ['one refused', { failures: [REFUSED], totalCount: 3 }, ['1', '3'], ['취소된 주문입니다.']],
  [
    'one refused without a reason',
    { failures: [{ failureDetail: { orderProductId: 2 } }], totalCount: 3 },
    ['1', '3'],
    ['토스쇼핑 발주확인에 실패했습니다.'],
  ],
  ['no total', { failures: [REFUSED] }, [], [UNCLEAR, '취소된 주문입니다.', UNCLEAR]],
  ['another total', { failures: [], totalCount: 2 }, [], [UNCLEAR, UNCLEAR, UNCLEAR]],
  ['a line not sent', { failures: [{ orderProductId: 9 }], totalCount: 3 }, [], [UNCLEAR, UNCLEAR, UNCLEAR]],
])('a confirmation counts when the answer accounts for it: %s', (_, reply, confirmed, reasons) => {
  const result = tossConfirmation(['1', '2', '3'], reply)
  expect(result.confirmed).toEqual(confirmed)
  expect(result.failed.map(({ reason }) => reason)).toEqual(reasons)
})
