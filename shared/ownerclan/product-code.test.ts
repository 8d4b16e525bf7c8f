import { expect, it } from 'vitest'
import { classifyProductCode, deriveLumaroOrOwnerclanProductId } from './product-code'

it.each([
  ['QV_W1A2B3C-2', 'lumaro', 'W1A2B3C'],
  ['QV_-2', 'lumaro', null],
  ['QV_', 'unknown', null],
  ['W1A2B3C', 'ownerclan', 'W1A2B3C'],
  ['W1A2B3C-2', 'unknown', null],
  ['w1a2b3c', 'unknown', null],
  ['', 'unknown', null],
  [undefined, 'unknown', null],
])('%s is of %s and names the item %s', (code, codeClass, item) => {
  expect(classifyProductCode(code)).toBe(codeClass)
  expect(deriveLumaroOrOwnerclanProductId(code)).toBe(item)
})
