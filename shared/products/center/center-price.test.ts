import { expect, test } from 'vitest'
import { planCenterPriceChange, type PriceTarget } from './center-price'

const formOf = (salePrice: number, discount?: [number, string], rows?: object[]) => ({
  product: {
    salePrice,
    ...(discount && {
      customerBenefit: {
        immediateDiscountPolicy: { discountMethod: { value: discount[0], discountUnitType: discount[1] } },
      },
    }),
    deliveryInfo: { deliveryFee: { deliveryFeeType: 'PAID', baseFee: 3000 } },
    detailAttribute: { optionInfo: { optionUsable: rows !== undefined, optionCombinations: rows ?? null } },
  },
})

test.each<[number, [number, string] | undefined, number]>([
  [10_000, undefined, 10_000],
  [10_000, [3000, 'WON'], 13_000],
  [9000, [10, 'PERCENT'], 10_000],
  [12_340, [7, 'PERCENT'], 13_270],
  [100, [20, 'PERCENT'], 120],
])('customers pay %i after %j off, so the sale price is %i', (price, discount, salePrice) => {
  const plan = planCenterPriceChange(formOf(50_000, discount), [{ price }])
  expect(plan).toMatchObject({ ok: true, changed: true, body: { product: { salePrice } } })
  expect(plan.planned).toMatchObject([{ to: price, deliveryFee: 3000 }])
  if (plan.ok)
    expect(planCenterPriceChange(plan.body, [{ price }])).toMatchObject({ ok: true, changed: false })
})

const rows = [
  { id: 1, optionName1: '빨강', optionName2: 'L', price: 0, stockQuantity: 1 },
  { id: 2, optionName1: '파랑', price: 500, stockQuantity: 1, sellerManagerCode: 'QV_B' },
  { id: 3, stockQuantity: 1 },
]
const ocOptions = [
  {
    key: 'A',
    attributes: [
      { name: '크기', value: 'L' },
      { name: '색상', value: '빨강' },
    ],
  },
]

test.each<{ name: string; targets: PriceTarget[]; salePrice: number; to: number[] }>([
  {
    name: 'all options move with the product',
    targets: [{ price: 8000 }],
    salePrice: 9000,
    to: [8000, 8500, 8000],
  },
  {
    name: 'an option moves alone',
    targets: [
      { optionCode: 'QV_A', price: 9500 },
      { optionCode: 'B', price: 9100 },
    ],
    salePrice: 10_000,
    to: [9500, 9100, 9000],
  },
])('$name', ({ targets, salePrice, to }) => {
  const plan = planCenterPriceChange(formOf(10_000, [1000, 'WON'], rows), targets, ocOptions)
  expect(plan).toMatchObject({ ok: true, changed: true, body: { product: { salePrice } } })
  expect(plan.planned).toMatchObject([
    { optionCode: 'A', name: '빨강 / L', from: 9000, to: to[0] },
    { name: '파랑', from: 9500, to: to[1] },
    { from: 9000, to: to[2] },
  ])
  if (plan.ok) {
    expect(planCenterPriceChange(plan.body, targets, ocOptions)).toMatchObject({ ok: true, changed: false })
  }
})

test.each<[string, PriceTarget[], Parameters<typeof formOf>]>([
  ['변경할 가격이 지정되지 않았습니다', [], [100]],
  ['판매가는 10원 단위 양의 정수여야 합니다', [{ price: 12_345 }], [100]],
  ['판매가는 10원 단위 양의 정수여야 합니다', [{ price: -10 }], [100]],
  ['단품 상품에는 옵션 코드를 지정할 수 없습니다', [{ price: 10, optionCode: 'A' }], [100]],
  ['비율 할인 설정이 올바르지 않습니다', [{ price: 10 }], [100, [100, 'PERCENT']]],
  ['옵션을 찾을 수 없습니다: X', [{ price: 10, optionCode: 'X' }], [100, undefined, rows]],
  [
    '옵션가가 네이버 허용 범위를 벗어납니다(허용: -2500 ~ 5000원, 옵션가: 5010원)',
    [{ price: 5000 }, { price: 10_010, optionCode: 'B' }],
    [100, undefined, rows],
  ],
])('refuses: %s', (reason, targets, form) => {
  expect(planCenterPriceChange(formOf(...form), targets)).toMatchObject({ ok: false, reason })
})

test('a sold-out option far from the others keeps none of them from getting a new price', () => {
  const far = [
    { id: 1, optionName1: '빨강', price: -5000, stockQuantity: 0 },
    { id: 2, optionName1: '금', price: 0, stockQuantity: 1 },
  ]
  const plan = planCenterPriceChange(formOf(10_000, undefined, far), [{ price: 9000 }])
  expect(plan).toMatchObject({ ok: true, planned: [{ from: 5000, to: 4500 }, { to: 9000 }] })
  if (plan.ok) expect(planCenterPriceChange(plan.body, [{ price: 9000 }])).toMatchObject({ changed: false })
})
