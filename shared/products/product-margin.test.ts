import { expect, test } from 'vitest'
import { estimateMargin, ocCost } from './product-margin'

test.each([
  ['naver', 10_000, 6000, 480, 35.2],
  ['naver', 12_345, 6000, 593, 46.6],
  ['toss', 12_345, 6000, 1494, 39.3],
  ['st11', 12_345, 6000, 1481, 39.4],
  // Halves go up, also below zero: exactly −12.25 %.
  ['naver', 40_000, 42_980, 1920, -12.2],
  ['naver', 0, 6000, 0, -100],
] as const)('on %s a price of %i for a cost of %i', (market, price, cost, fee, marginRate) => {
  const margin = price - cost - fee
  expect(estimateMargin(market, price, cost)).toEqual({ revenue: price, cost, fee, margin, marginRate })
})

test.each([
  [undefined, 100],
  ['A', 70],
  ['B', 100],
  ['C', undefined],
])('the option %s costs %s', (code, cost) => {
  expect(ocCost({ price: 100, options: [{ key: 'A', price: 70 }, { key: 'B' }] }, code)).toBe(cost)
})
