import { expect, test } from 'vitest'
import { optionTemplate, textAxis } from '../options/testing'
import { tossListedProduct, tossProductCodeFromItems } from './product'
import { tossInspecting, tossProductStatus } from './status'
import { zeroTossItems } from './stock'
import { syncTossItems, type TossSnapshot, tossStructureSummary } from './sync'
import { textOption, tossDetail } from './testing'

test.each([
  [{ summaryStatus: { label: '판매중' }, productIsHide: true }, 'WAIT'],
  [{ summaryStatus: { label: '판매중' }, productInspectionStatus: 'IN_PROGRESS' }, 'SALE'],
  [{ summaryStatus: { label: '품절' } }, 'OUTOFSTOCK'],
  [{ summaryStatus: { label: '확인 필요' } }, 'WAIT'],
  [{ summaryStatus: { label: '새 상태' }, productInspectionStatus: 'READY' }, 'WAIT'],
  [{ summaryStatus: { label: '판매종료' } }, 'CLOSE'],
  [{ summaryStatus: { label: '판매금지' } }, 'PROHIBITION'],
  [{}, 'UNKNOWN'],
])('%o is %s', (row, status) => {
  expect(tossProductStatus(tossListedProduct(row))).toBe(status)
})

test('only four states stop changes, whatever others are called', () => {
  const states = ['READY', 'LLM_INSPECTION_READY', 'INSPECTING', 'COMPLETE', '']
  expect(states.map(tossInspecting)).toEqual([true, true, false, false, false])
})

test('the only item of a product without options names its product', () => {
  const codes = [['QV_W123456_1'], ['QV_0'], ['QV_W123456_1', 'QV_2'], []]
  const found = codes.map((own) =>
    tossProductCodeFromItems(own.map((itemManagementCode) => ({ itemManagementCode }))),
  )
  expect(found).toEqual(['QV_W123456', undefined, undefined, undefined])
})

test('takes the named options off sale, or all, and says which ones the product does not have', () => {
  const { items } = tossDetail([{ code: '1' }, { code: '2', quantity: 0, isSoldOut: true }])
  const option = (key?: string) => ({ key, attributes: [] })
  expect(zeroTossItems(items)).toMatchObject({ zeroed: ['1', '2'], changed: true, unmatched: [] })
  expect(zeroTossItems(items, [])).toMatchObject({ zeroed: [], changed: false })
  expect(zeroTossItems(items, [option('QV_2'), option('3'), option()])).toMatchObject({
    zeroed: ['2'],
    changed: false,
    unmatched: [option('3'), option()],
  })
  const [first, second] = zeroTossItems(items, [option('1')]).items
  expect([first?.quantity, first?.isSoldOut, second]).toEqual([0, true, items[1]])
})

const ITEM = 'W123456'
const colour = textAxis('색상')
const template = optionTemplate([colour])
const red = { [colour.id]: textOption('빨강') }

const oc = (options: [key: string, price: number, quantity: number, colour?: string][] = [], more = {}) =>
  ({
    itemKey: ITEM,
    status: 'available',
    price: 10_000,
    shippingFee: 3000,
    options: options.map(([key, price, quantity, value]) => ({
      key,
      price,
      quantity,
      optionAttributes: value ? [{ name: '색상', value }] : [],
    })),
    ...more,
  }) satisfies TossSnapshot

/** What 10,000 won at the supplier cost in a shop without rates of its own. */
const priced = { originPrice: 21_400, regularSalePrice: 16_050 }

test('a product without options is the same, however its item was named', () => {
  for (const code of [`${ITEM}_1`, '0']) {
    for (const snapshot of [oc(), oc([['0', 10_000, 9999]]), oc([['', 10_000, 9999]])]) {
      const detail = tossDetail([{ code, ...priced }])
      const sync = syncTossItems(detail, snapshot, {}, template)
      expect(sync).toMatchObject({ changed: false, newItems: [], unmatched: [], items: detail.items })
    }
  }
})

test('items follow the prices and the stocks of their options', () => {
  const values = (name: string) => ({ [colour.id]: textOption(name) })
  const detail = tossDetail([
    { code: '1', values: values('빨강') },
    { code: '2', values: values('파랑'), ...priced, quantity: 0, isSoldOut: true },
    { code: '9', values: values('검정') },
  ])
  const snapshot = oc([
    ['1', 20_000, 5, '빨강'],
    ['2', 10_000, 9999, '파랑'],
    ['3', 10_000, 7, '초록'],
    ['4', 10_000, 0, '노랑'],
  ])
  const sync = syncTossItems(detail, snapshot, {}, template)
  expect(sync).toMatchObject({
    changed: true,
    priced: 1,
    restocked: 1,
    zeroed: 1,
    added: 1,
    unmatched: [],
    salePrice: { from: 15_000, to: 15_000 },
    items: [
      { originPrice: 42_700, regularSalePrice: 32_020, quantity: 5, isSoldOut: false },
      { ...priced, quantity: 100, isSoldOut: false },
      { originPrice: 20_000, regularSalePrice: 15_000, quantity: 0, isSoldOut: true },
    ],
    newItems: [{ itemManagementCode: 'QV_3', ...priced, quantity: 7, isMainOption: false }],
  })
  const saved = { ...detail, items: sync.items }
  expect(syncTossItems(saved, snapshot, {}).unmatched).toEqual([
    { attributes: [{ name: '색상', value: '초록' }] },
  ])
})

test('a sold-out option without a cost keeps its price, and moves no delivery fee', () => {
  const detail = tossDetail([{ code: '1' }, { code: '2' }])
  const snapshot = oc(
    [
      ['1', 10_000, 5, '빨강'],
      ['2', 0, 0, '파랑'],
    ],
    { shippingFee: 0 },
  )
  const { items, transferFee } = syncTossItems(detail, snapshot, { shippingTransferEnabled: true })
  expect([transferFee, items[1]]).toMatchObject([3000, { regularSalePrice: 15_000, quantity: 0 }])

  // Also where the product gets these options now.
  const single = tossDetail([{ code: '0' }])
  const store = { shippingTransferEnabled: true }
  expect(syncTossItems(single, { ...snapshot, convertStructure: true }, store, template)).toMatchObject({
    transferFee: 3000,
    newItems: [{ itemManagementCode: 'QV_1', regularSalePrice: 13_050 }],
  })
})

test('new options that Toss could not tell apart, or that are too many, are left out', () => {
  const detail = tossDetail([{ code: '1', values: red }])
  const sameColour = oc([
    ['1', 10_000, 5, '빨강'],
    ['2', 10_000, 5, '빨강'],
  ])
  const reasonOf = (found: typeof detail, snapshot: TossSnapshot, fields = template) =>
    syncTossItems(found, snapshot, {}, fields).unmatched[0]?.reason
  expect(reasonOf(detail, sameColour)).toBe('토스 옵션 칸으로 구분할 수 없음')
  const other = oc([
    ['1', 10_000, 5, '빨강'],
    ['2', 10_000, 5, '파랑'],
  ])
  expect(reasonOf(detail, other, optionTemplate([textAxis('색상')]))).toBe('토스 옵션 칸에 맞출 수 없음')
  const full = tossDetail(
    Array.from({ length: 300 }, (_, index) => ({
      code: String(index),
      values: { [colour.id]: textOption(`색${index}`) },
    })),
  )
  expect(reasonOf(full, oc([['x', 10_000, 5, '파랑']]))).toBe('토스 옵션 300개 초과')
})

test('a part of the price moves into the delivery fee where the store wants it', () => {
  const detail = tossDetail([{ code: '0' }])
  const store = { shippingTransferEnabled: true }
  expect(syncTossItems(detail, oc([], { shippingFee: 0 }), store)).toMatchObject({
    transferFee: 3000,
    items: [{ originPrice: 21_400, regularSalePrice: 13_050 }],
  })
})

const twoColours = oc([
  ['1', 10_000, 5, '빨강'],
  ['2', 10_000, 0, '파랑'],
])

test.each<[string, TossSnapshot, boolean, object]>([
  ['단품 → 옵션 2개(빨강, 파랑(품절))', twoColours, true, { blocked: '옵션 구성이 바뀌었습니다(…)' }],
  [
    '단품 → 옵션 2개(빨강, 파랑(품절))',
    { ...twoColours, convertStructure: true },
    false,
    { blocked: '옵션 구성이 바뀌었습니다(…) — 자동 변경 실패(토스 카테고리 템플릿을 가져오지 못함)' },
  ],
  [
    '단품 → 옵션 2개(빨강, 파랑(품절))',
    { ...twoColours, convertStructure: true },
    true,
    {
      converted: '…',
      replaceItems: true,
      items: [],
      newItems: [{ itemManagementCode: 'QV_1', quantity: 5, isMainOption: true, ...priced }],
    },
  ],
])('%s: %o, with the fields of the category %s', (summary, snapshot, hasTemplate, result) => {
  const detail = tossDetail([{ code: '0' }])
  expect(tossStructureSummary(detail, snapshot)).toBe(summary)
  const sync = syncTossItems(detail, snapshot, {}, hasTemplate ? template : undefined)
  expect(JSON.parse(JSON.stringify(sync).replaceAll(summary, '…'))).toMatchObject(result)
})

test('a product that has lost its options becomes one without', () => {
  const detail = tossDetail([{ code: '1' }, { code: '2' }, { code: '3' }])
  const snapshot = oc([], { convertStructure: true })
  expect(syncTossItems(detail, snapshot, {}, template)).toMatchObject({
    converted: '옵션 3개 → 단품',
    newItems: [{ itemManagementCode: `QV_${ITEM}_1`, quantity: 100 }],
  })
  // The supplier may still tell the stock and the price as those of an option.
  const told = { ...snapshot, options: oc([['A7', 20_000, 12]]).options }
  const { newItems } = syncTossItems(detail, told, {}, template)
  expect(newItems).toMatchObject([{ itemManagementCode: `QV_${ITEM}_1`, quantity: 12, originPrice: 42_700 }])
})
