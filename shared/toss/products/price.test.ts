import { expect, test } from 'vitest'
import {
  calculateWinnerTarget,
  extractTossOptionCode,
  formatTossOptionName,
  isItemWinnerEnabled,
  isWinnerCandidate,
  planTossPriceChange,
  sortWinnerCandidates,
  type TossPriceItem,
} from './price'
import { textOption, tossDetail } from './testing'

test.each([
  ['*', true],
  [['123'], true],
  [[5, 123], true],
  [['*'], true],
  [[5], false],
  [123, false],
  [undefined, false],
])('the switch %o is on: %s', (merchantIds, isOn) => {
  expect(isItemWinnerEnabled({ pricePreauth: { merchantIds } }, 123)).toBe(isOn)
})

test('a file of switches in any other form leaves it off', () => {
  for (const toggles of [undefined, null, 'x', [], {}, { pricePreauth: null }, { pricePreauth: '*' }]) {
    expect(isItemWinnerEnabled(toggles, 123)).toBe(false)
  }
})

const item = (more: Partial<TossPriceItem>): TossPriceItem => ({
  id: 1,
  productId: 1,
  productName: '컵',
  salePrice: 12_000,
  finalPrice: 15_000,
  isWinnerItem: false,
  ...more,
})

test.each<[Partial<TossPriceItem>, boolean, boolean]>([
  [{ itemWinnerPrice: 16_000 }, true, true],
  [{ itemWinnerPrice: 14_000, isWinnerItem: true }, true, false],
  [{ recommendedPrice: 14_000 }, true, false],
  [{ recommendedPrice: 14_000 }, false, true],
  [{ recommendedPrice: 15_000 }, false, false],
])('%o, with a price for each item %s, could win: %s', (more, hasItemWinner, isCandidate) => {
  expect(isWinnerCandidate(item(more), hasItemWinner)).toBe(isCandidate)
})

test('the price to reach is lower by what the final price stands above the winner', () => {
  expect(calculateWinnerTarget(item({ itemWinnerPrice: 14_250 }), true)).toEqual({
    winnerFinalPrice: 14_250,
    decrease: 750,
    targetSalePrice: 11_250,
    decreaseRate: 5,
  })
  const rate = (finalPrice: number, recommendedPrice: number) =>
    calculateWinnerTarget(item({ finalPrice, recommendedPrice }), false)?.decreaseRate
  expect([rate(12_900, 12_410), rate(0, 5)]).toEqual([3.8, 0])
  expect(calculateWinnerTarget(item({ recommendedPrice: 5 }), true)).toBeUndefined()
})

test('the smallest gap comes first', () => {
  const gap = (finalPrice: number, winnerFinalPrice: number, itemId?: number) => ({
    finalPrice,
    winnerFinalPrice,
    itemId,
  })
  const sorted = [gap(0, 5), gap(1000, 990, 2), gap(2000, 1980), gap(2000, 1980, 3), gap(100, 50)]
  expect(sortWinnerCandidates(sorted.toReversed())).toEqual(sorted)
})

test('items are named by the codes and the values of their options', () => {
  const codes = ['QV_0', 'QV_w123456_1', 'QV_W123456_2', 'QV_red-01', 'other', '']
  const of = (isSingle: boolean) => codes.map((code) => extractTossOptionCode(code, 'W123456', isSingle))
  expect(of(false)).toEqual([undefined, undefined, 'W123456_2', 'red-01', undefined, undefined])
  expect(of(true).every((code) => code === undefined)).toBe(true)
  const [named] = tossDetail([
    {
      code: '1',
      itemName: ' ',
      values: { 1: textOption('빨강'), 2: { type: 'NUMBER', value: 500, unitValue: 'ml' } },
    },
  ]).items
  expect(named && formatTossOptionName(named)).toBe('빨강 / 500ml')
})

const three = tossDetail([
  { code: 'a', regularSalePrice: 10_500, isMainOption: false },
  { code: 'b', regularSalePrice: 10_000, isMainOption: true },
  { code: 'c', regularSalePrice: 9800, isMainOption: false },
])

test('a price for the product moves all options, and one for an option replaces that', () => {
  const { planned, putItems, reason } = planTossPriceChange(three, [
    { price: 9000 },
    { optionCode: 'c', price: 3596 },
    { optionCode: 'c', price: 9800 },
  ])
  expect(reason).toBeUndefined()
  expect(planned.map(({ optionCode, from, to }) => [optionCode, from, to])).toEqual([
    ['a', 10_500, 9500],
    ['b', 10_000, 9000],
    ['c', 9800, 9800],
  ])
  expect(putItems).toEqual([
    { itemId: 1, price: 9500 },
    { itemId: 2, price: 9000 },
  ])
  expect(planTossPriceChange(three, [{ price: 10_000 }]).putItems).toEqual([])
})

const inspected = tossDetail([{ code: '0' }], { info: { inspectionStatus: 'READY' } })

test.each([
  ['변경할 판매가가 지정되지 않았습니다', three, [], 0],
  ['판매가는 10원 이상이어야 합니다', inspected, [{ price: 9 }], 0],
  ['판매가는 10원 이상이어야 합니다', three, [{ price: 99.5 }], 0],
  ['토스 검수 중인 상품은 가격을 변경할 수 없습니다', inspected, [{ price: 10 }], 0],
  ['상품에 해당 옵션이 없습니다: A', three, [{ price: 10 }, { optionCode: 'A', price: 10 }], 0],
  // The third option would cost less than nothing.
  ['판매가는 10원 이상이어야 합니다', three, [{ price: 100 }], 3],
  ['정가보다 높은 판매가는 가격관리로 바꿀 수 없음', three, [{ price: 19_600 }], 1],
])('%s', (reason, detail, targets, lines) => {
  const plan = planTossPriceChange(detail, targets)
  expect(plan).toMatchObject({ reason, putItems: [] })
  expect(plan.planned).toHaveLength(lines)
})
