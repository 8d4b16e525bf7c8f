import { expect, test } from 'vitest'
import {
  computeClaimFees,
  makePrice,
  optionExtra,
  optionExtraRange,
  type PriceRates,
  quotePrice,
  resolveOptionBaseSalePrice,
  round10,
} from './sale-price'

const own: PriceRates = [1.5, 1.4, 1.3]

test.each<[number, PriceRates, number]>([
  [13_240, undefined, 28_300],
  [9999, own, 20_000],
  [10_000, own, 18_700],
  [99_999, own, 186_700],
  [100_000, own, 173_400],
  // Not 1,100: the product of the two lies just above it.
  [750, [1.1, 1, 1], 1200],
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- files may hold two
  [10_000, [2, 2] as unknown as PriceRates, 21_400],
])('what costs %i with the rates %j sells for %i', (cost, rates, price) => {
  expect(makePrice(cost, rates)).toBe(price)
})

test('amounts are rounded to ten won, halves up', () => {
  expect([7075, 2995, -25].map(round10)).toEqual([7080, 3000, -20])
  expect(quotePrice(13_240, undefined)).toEqual({ salePrice: 28_300, customerPrice: 21_220 })
})

test.each([
  [[12_000, 15_000], 12_000],
  [[8000, 12_000], 10_000],
  [[0, -5, Number.NaN], 10_000],
  [[], 10_000],
])('options for %j beside a product for 10,000 are counted from %i', (options, base) => {
  expect(resolveOptionBaseSalePrice(10_000, options)).toBe(base)
})

test.each([
  [1500, 0, 1500],
  [5000, -2500, 5000],
  [20_000, -10_000, 10_000],
])('an option of a product for %i may cost %i to %i more', (price, low, high) => {
  expect(optionExtraRange(price)).toEqual({ low, high })
})

test.each<[number, PriceRates, number]>([
  [8000, undefined, -14_900],
  [10_000, [1.2, 1.2, 1.2], -8000],
  // Counted from the product alone it would sell for 6,800.
  [8000, [1.2, 1.2, 1.2], -10_000],
])(
  'beside a product that costs 15,000 an option for %i at the rates %j is never sold below cost',
  (cost, rates, extra) => {
    const { salePrice, customerPrice } = quotePrice(15_000, rates)
    expect(optionExtra({ cost, salePrice: makePrice(cost, rates), stock: 1 }, salePrice)).toBe(extra)
    expect(customerPrice + extra).toBeGreaterThanOrEqual(cost)
  },
)

test.each([
  [0, 3500, 7000],
  [3000, 3500, 7000],
  [2500, 3000, 6000],
])('for a delivery of %i a return costs %i and an exchange %i', (delivery, refund, exchange) => {
  const fees = { returnShippingFee: refund, exchangeShippingFee: exchange }
  expect(computeClaimFees(delivery)).toEqual(fees)
})
