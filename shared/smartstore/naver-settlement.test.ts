import { expect, test } from 'vitest'
import { type LineSettlement, naverSettlementWithDelivery } from './naver-settlement'

const line: LineSettlement = { settlement: 9000, payAmount: 10_000, payCommission: -374, deliveryFee: 3000 }

test.each<[string, LineSettlement, number | undefined]>([
  ['the fee less its payment commission', {}, 11_888],
  ['nothing for a fee that the seller waives', { deliveryDiscount: 3500 }, 9000],
  ['the whole fee without a known rate', { payAmount: undefined }, 12_000],
  ['nothing while the center expects no amount', { settlement: undefined }, undefined],
])('a line brings its settlement and %s', (_, change, brings) => {
  expect(naverSettlementWithDelivery({ ...line, ...change })).toBe(brings)
})
