import { expect, test } from 'vitest'
import { sameSt11Discount, recomputeSt11Discount } from './discount'
import { someDetail, withOptions } from './testing'
import { zeroSt11Items } from './zero-stock'

const value = (text: string, key?: string) => ({ key, attributes: [{ name: '색상', value: text }] })
const three = withOptions({ 'K1 빨강': [0, 3], 'K2 파랑, 진한': [0, 4], ' 파랑 진한': [0, 5] })

test.each([
  ['by its code, with or without the prefix', [value('다른 이름', 'QV_K1')], ['0'], 9],
  ['by its values, which the office has cleaned', [value('파랑 *진한')], ['1', '2'], 3],
  ['nothing that has no name', [value(''), { attributes: [] }], [], 12],
])('an option is found %s', (_, soldOut, zeroed, stockQuantity) => {
  const plan = zeroSt11Items(three, soldOut)
  expect(plan).toMatchObject({ zeroed, body: { stockQuantity }, changed: zeroed.length > 0 })
  expect(plan.unmatched).toEqual(zeroed.length > 0 ? [] : soldOut)
  expect(zeroSt11Items(plan.body, soldOut)).toMatchObject({ changed: false, zeroed })
})

test('the whole product goes off sale, also where single options were named that it does not have', () => {
  expect(zeroSt11Items(three)).toMatchObject({ zeroed: ['0', '1', '2'], body: { stockQuantity: 0 } })
  const plan = zeroSt11Items(someDetail(), [value('빨강', 'K1')])
  expect(plan).toMatchObject({ zeroed: ['0'], unmatched: [], body: { stockQuantity: 0 }, changed: true })
  expect(plan.body).toEqual({ ...someDetail(), stockQuantity: 0 })
})

test('a stock that does not fit the options is put right', () => {
  const off = withOptions({ 'K1 빨강': [0, 0] }, { stockQuantity: 5 })
  expect(zeroSt11Items(off, [value('없음')])).toMatchObject({ changed: true, body: { stockQuantity: 0 } })
})

test('discounts are compared by what they take off', () => {
  const own = recomputeSt11Discount(10_000, 7500)
  expect(own).toMatchObject({ amount: 2500, discountMethodCode: '01' })
  expect(recomputeSt11Discount(10_000, 10_000)).toBeNull()
  expect(sameSt11Discount(someDetail().sellerDiscount, own)).toBe(true)
  expect(sameSt11Discount({ amount: 0 }, null)).toBe(true)
  expect(sameSt11Discount({ discountMethodCode: '02', amount: 2500 }, own)).toBe(false)
  expect(sameSt11Discount(null, own)).toBe(false)
})
