import { expect, test } from 'vitest'
import { normalizeProductCode, productIdFromSellerCode, sellerCode } from './seller-code'

test.each([
  ['QV_W1A2B3C', 'W1A2B3C', 'W1A2B3C'],
  ['W1A2B3C', undefined, 'W1A2B3C'],
  [' qv_w1a2b3c ', undefined, 'W1A2B3C'],
  ['QV_QV_W1A2B3C', undefined, undefined],
  ['QV_W1A2B3C\n', undefined, 'W1A2B3C'],
  ['QV_W1A2B3CD', undefined, undefined],
  ['W1A QV_2B3C', undefined, undefined],
])('the code %j', (code, registered, typed) => {
  expect([productIdFromSellerCode(code), normalizeProductCode(code)]).toEqual([registered, typed])
})

test('a product is found again under the code it was registered with', () => {
  expect(productIdFromSellerCode(sellerCode('W1A2B3C'))).toBe('W1A2B3C')
})
