import { expect, test } from 'vitest'
import { planSt11PriceChange } from './price'
import { someDetail, withOptions } from './testing'

test.each([
  [7000, 10_000, 3000],
  [10_000, 10_000, undefined],
  [12_000, 12_000, undefined],
  [0, 10_000, 10_000],
])('customers pay %i won: the list price is %i', (price, sellPrice, amount) => {
  const plan = planSt11PriceChange(someDetail(), [{ price }])
  const discount = amount === undefined ? null : { discountMethodCode: '01', amount }
  expect(plan).toMatchObject({
    ok: true,
    changed: true,
    body: { sellPrice, ...(discount ? { sellerDiscount: discount } : {}) },
    options: [{ from: 7500, to: price, name: '캠핑 컵', deliveryFee: 0 }],
  })
  if (!plan.ok) return
  if (!discount) expect(plan.body.sellerDiscount).toBeNull()
  expect(planSt11PriceChange(plan.body, [{ price }])).toMatchObject({ changed: false })
})

test('a percentage becomes an amount, also for the same price', () => {
  const detail = someDetail({ sellerDiscount: { discountMethodCode: '02', amount: 10 } })
  expect(planSt11PriceChange(detail, [{ price: 9000 }])).toMatchObject({
    changed: true,
    body: { sellPrice: 10_000, sellerDiscount: { discountMethodCode: '01', amount: 1000 } },
    options: [{ from: 9000, to: 9000 }],
  })
})

test.each([
  [[], '변경할 가격이 지정되지 않았습니다'],
  [[{ price: Number.NaN }], '유효한 가격 숫자가 아닙니다'],
  [[{ price: 7000 }, { price: 7005 }], '가격은 0원 이상의 10원 단위여야 합니다'],
  [[{ price: -10 }], '가격은 0원 이상의 10원 단위여야 합니다'],
  [[{ price: 7000 }, { optionCode: 'K1', price: 7000 }], '단품 상품에 옵션 코드가 지정되었습니다'],
])('refuses %j', (targets, reason) => {
  expect(planSt11PriceChange(someDetail(), targets)).toEqual({ ok: false, reason, options: [] })
})

test('only what is listed can be changed', () => {
  const stopped = someDetail({ selling: { statusCode: '105' } })
  expect(planSt11PriceChange(stopped, [{ price: 7000 }])).toMatchObject({
    reason: '수정할 수 없는 상품 상태입니다: WAIT',
  })
})

const two = withOptions({ 'K1 빨강': [0, 3], ' 파랑': [1000, 4] })
const ocOptions = [{ key: 'K2', attributes: [{ name: '색상', value: '파랑' }] }]

test('an option is priced alone, found by its code or by its values', () => {
  const plan = planSt11PriceChange(two, [{ optionCode: 'K2', price: 9000 }], ocOptions)
  expect(plan).toMatchObject({
    changed: true,
    body: { sellPrice: 10_000, option: { combination: { items: [{ price: 0 }, { price: 1500 }] } } },
    options: [
      { optionCode: 'K1', name: '빨강', from: 7500, to: 7500 },
      { optionCode: 'K2', name: '파랑', from: 8500, to: 9000 },
    ],
  })
  expect(planSt11PriceChange(two, [{ optionCode: 'K1', price: 8000 }, { price: 8000 }])).toMatchObject({
    options: [{ to: 8000 }, { from: 8500, to: 9000 }],
  })
  expect(planSt11PriceChange(two, [{ optionCode: 'K3', price: 9000 }])).toMatchObject({
    ok: false,
    reason: '센터에서 찾지 못한 옵션 코드가 있습니다: K3',
  })
})

test('a higher list price may leave an untouched option out of range', () => {
  const detail = withOptions({ 'K1 빨강': [7000, 3] }, { sellPrice: 9000, sellerDiscount: null })
  expect(planSt11PriceChange(detail, [{ price: 12_000 }])).toMatchObject({
    ok: false,
    reason: "옵션 '빨강'의 추가금(7000원)이 11번가 허용 범위(-6000원 ~ 6000원)를 벗어납니다",
    options: [{ from: 16_000, to: 19_000 }],
  })
})

test('a sold-out option refuses the others no new price', () => {
  const detail = withOptions(
    { 'K1 빨강': [7000, 0], 'K2 파랑': [0, 3] },
    { sellPrice: 9000, sellerDiscount: null },
  )
  const plan = planSt11PriceChange(detail, [{ price: 12_000 }])
  expect(plan).toMatchObject({ ok: true, options: [{ to: 18_000 }, { to: 12_000 }] })
  if (plan.ok) expect(planSt11PriceChange(plan.body, [{ price: 12_000 }])).toMatchObject({ changed: false })
})
