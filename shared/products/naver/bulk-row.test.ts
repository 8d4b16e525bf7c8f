import { expect, test } from 'vitest'
import type { CategoryRestriction } from '../center/category-restriction'
import type { PreparedProduct } from '../prepared-product'
import { preparedProduct, productOptions } from '../testing'
import { type BulkRowStore, buildBulkRow, validUnitCapacity } from './bulk-row'
import { buildOptions } from './option-layout'

const store: BulkRowStore = { serviceCenterPhone: ' 070-000-0000 ' }
const transferring = { ...store, shippingTransferEnabled: true }

const cellsOf = (more: Partial<PreparedProduct> = {}, settings = store) => {
  const result = buildBulkRow(preparedProduct(more), settings)
  if (!result.ok) throw new Error(result.reason)
  return result.row.cells
}

test('a product becomes a row with the price, discount and fees of its store', () => {
  expect(cellsOf()).toMatchObject({
    '판매자 상품코드': 'QV_W1A2B3C',
    카테고리코드: '50009001',
    판매가: 28_300,
    '즉시할인 값\n(기본할인)': 7080,
    배송비유형: '수량별',
    기본배송비: 3000,
    '배송비 결제방식': '선결제',
    '수량별부과-수량': 50,
    반품배송비: 3500,
    교환배송비: 7000,
    원산지코드: '0200037',
    수입사: '한빛',
    'A/S 전화번호': '070-000-0000',
  })
  expect(cellsOf()).not.toHaveProperty('옵션형태')
})

test.each<[string, Partial<PreparedProduct>, BulkRowStore, object]>([
  [
    'charged as delivery',
    { deliveryFee: 0, boxQuantity: 1 },
    transferring,
    { '즉시할인 값\n(기본할인)': 10_080, 배송비유형: '유료', 기본배송비: 3000, 반품배송비: 3500 },
  ],
  // Sells for 20,000, of which the customer pays exactly 15,000.
  [
    'too cheap for that',
    { deliveryFee: 0, price: 9375 },
    transferring,
    { 배송비유형: '무료', 반품배송비: 3500 },
  ],
  [
    'too cheap for that with its cheapest option',
    {
      deliveryFee: 0,
      price: 12_150,
      options: productOptions(['색상'], { 빨강: [12_150, 5], 파랑: [9800, 5] }),
    },
    transferring,
    { 판매가: 26_000, 옵션가: '0,-5000', 배송비유형: '무료' },
  ],
])('a part of the price is %s', (_, product, settings, cells) => {
  expect(cellsOf(product, settings)).toMatchObject(cells)
})

test('texts are cut to what the center takes', () => {
  const images = Array.from({ length: 11 }, (_, index) => `https://img.example/${index}.jpg`)
  const cells = cellsOf({ title: `"<컵>" ${'가'.repeat(120)}`, images, certificationInfo: '[object Object]' })
  expect(cells.상품명).toBe(`컵 ${'가'.repeat(98)}`)
  expect(cells.추가이미지).toBe(images.slice(1, 10).join('\n'))
  expect(cells.상세설명).toBe('<p>캠핑 컵</p>')
})

test.each([
  ['국내산', '00', undefined],
  ['해외|아시아|중국 ', '0200037', '한빛'],
  ['해외|유럽|스코틀랜드', '03', undefined],
  ['해외|아메리카|세인트 빈센트 그레나딘', '0204002', '한빛'],
  ['기타', '03', undefined],
  [undefined, '03', undefined],
])('goods from %s have the code %s', (origin, code, importer) => {
  const { 원산지코드, 수입사 } = cellsOf({ origin })
  expect([원산지코드, 수입사]).toEqual([code, importer])
})

const children: CategoryRestriction = { exceptionalCategoryTypes: ['CHILD_CERTIFICATION'] }
const colours = (options: Parameters<typeof productOptions>[1]) => ({
  options: productOptions(['색상', '무늬'], options),
})

test.each<[string, 'product' | 'store', Partial<PreparedProduct>, CategoryRestriction?, BulkRowStore?]>([
  ['판매 가능한 상품이 아닙니다', 'store', { status: 'outofstock', images: [] }],
  ['대표이미지가 없습니다', 'product', { images: [] }],
  // The product's own faults come before those of the store.
  ['상품 등록이 제한된 카테고리입니다', 'product', {}, { restrictProductRegist: true }, {}],
  ['어린이제품 인증 대상인데 인증 정보가 없습니다', 'product', {}, children],
  [
    '어린이제품 인증 대상은 엑셀로 인증 정보를 등록할 수 없습니다',
    'product',
    { certificateInformation: [{ certificateType: 'Child safety', certificateCode: 'CB1' }] },
    children,
  ],
  [
    '단위가격 표시 의무 카테고리인데 용량 정보가 없습니다',
    'product',
    {},
    { exceptionalCategoryTypes: ['UNIT_PRICE'] },
  ],
  [
    '옵션값이 25자를 초과합니다',
    'product',
    colours({ [`${'빨'.repeat(12)} / ${'꽃'.repeat(11)}`]: [1, 1], a: [1, 1] }),
  ],
  ['빈 옵션값이 있습니다', 'product', colours({ '빨강 / 꽃': [9000, 1], '파랑 / ': [9000, 1] })],
  ['옵션 재고가 전부 0입니다', 'product', colours({ '빨강 / 꽃': [9000, 0] })],
  ['A/S 전화번호를 상품 등록 설정에 입력하세요', 'store', {}, {}, { serviceCenterPhone: ' ' }],
  ['판매 권한이 필요한 카테고리입니다', 'store', {}, { registAuthCategoryTypes: ['ALCOHOL'] }],
  ['옵션가 범위를 초과합니다', 'store', colours({ '빨강 / 꽃': [13_240, 5], '파랑 / 꽃': [50_000, 5] })],
  [
    '옵션가 0원이고 재고가 있는 옵션이 없습니다',
    'store',
    colours({ '빨강 / 꽃': [13_240, 0], '파랑 / 꽃': [14_000, 5] }),
  ],
  // Old products may miss amounts, or have them as texts.
  ['판매가·배송비를 계산할 수 없습니다', 'store', JSON.parse('{ "price": "13240" }')],
  ['판매가·배송비를 계산할 수 없습니다', 'store', JSON.parse('{ "deliveryFee": "3000" }')],
  ['판매가·배송비를 계산할 수 없습니다', 'store', JSON.parse('{ "boxQuantity": "50" }')],
  ['판매가·배송비를 계산할 수 없습니다', 'store', { price: 0 }],
])('%s', (reason, scope, product, restriction, settings = store) => {
  expect(buildBulkRow(preparedProduct(product), settings, restriction)).toEqual({ ok: false, reason, scope })
})

const SIZES = ['색상', '사이즈']
test.each<[string, readonly string[], Parameters<typeof productOptions>[1], object]>([
  ['no attributes', [], { '': [1, 1] }, { kind: 'none', values: [] }],
  [
    'one group',
    ['색상'],
    { 빨강: [1, 1], '파랑,"하늘"': [3, 2] },
    { kind: 'single', names: ['색상'], values: [['빨강', '파랑 하늘']], extras: [0, 2], quantities: [1, 2] },
  ],
  [
    'all combinations at the price of their colour',
    SIZES,
    { '빨강 / S': [1, 5], '빨강 / M': [1, 5], '파랑 / S': [3, 6], '파랑 / M': [3, 6] },
    {
      kind: 'multi',
      names: SIZES,
      values: [
        ['빨강', '파랑'],
        ['S', 'M'],
      ],
      extras: [0, 2],
      quantities: [5, 6],
    },
  ],
  [
    'one of them at another price',
    SIZES,
    { '빨강 / S': [1, 5], '빨강 / M': [2, 5], '파랑 / S': [3, 5], '파랑 / M': [3, 5] },
    { kind: 'flat', names: ['옵션'], extras: [0, 1, 2, 2] },
  ],
  [
    'a combination missing',
    SIZES,
    { '빨강 / S': [1, 5], '빨강 / M': [1, 5], '파랑 / S': [1, 5] },
    { kind: 'flat', values: [['빨강 / S', '빨강 / M', '파랑 / S']] },
  ],
  [
    'four groups',
    ['a', 'b', 'c', 'd'],
    { '1 / 2 / 3 / 4': [1, 5] },
    { kind: 'flat', values: [['1 / 2 / 3 / 4']] },
  ],
])('options with %s', (_, groups, options, layout) => {
  const built = productOptions(groups, options).map((option) => ({
    ...option,
    optionAttributes: groups.length === 0 ? [] : option.optionAttributes,
  }))
  const extras = built.map(({ price }) => price - 1)
  expect(buildOptions({ options: built }, extras)).toMatchObject(layout)
})

const capacity = { unitPriceYn: true, unitCapacity: 100, totalCapacityValue: 236, indicationUnit: 'ml' }
test.each([
  [{}, true],
  [{ totalCapacityValue: 0.0005 }, false],
  [{ totalCapacityValue: 1.2345 }, false],
  [{ totalCapacityValue: 1.234 }, true],
  [{ unitCapacity: 1000 }, false],
  [{ indicationUnit: 'ML' }, false],
  [{ unitPriceYn: false }, false],
])('the center takes the amount %j: %s', (change, isValid) => {
  expect(validUnitCapacity({ unitCapacity: { ...capacity, ...change } }) !== undefined).toBe(isValid)
})
