import { expect, test } from 'vitest'
import type { PreparedProduct } from '../../products/prepared-product'
import { preparedProduct, productOptions } from '../../products/testing'
import { ST11_BULK_HEADERS } from './bulk-columns'
import { buildSt11BulkRow, type St11BulkCells, type St11BulkRowInput } from './bulk-row'
import { applySt11BulkFix, st11BulkFixApplied } from './completion'
import { someDetail } from './testing'

const notices = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ attributeValueCode: `N${index + 1}` }))

function rowOf(product: Partial<PreparedProduct> = {}, more: Partial<St11BulkRowInput> = {}) {
  const row = buildSt11BulkRow({
    product: preparedProduct({ price: 10_000, deliveryFee: 0, ...product }),
    store: {
      storeId: 's',
      title: '가게',
      marketplaceType: 'st11',
      hasOwnerclanPassword: true,
      credentials: {},
      serviceCenterPhone: '02-000-0000',
      detailHeaderHtml: '<p>머리</p>',
    },
    name: '캠핑 컵',
    categoryId: 1011,
    nickname: '하나',
    excelTemplateNo: 7003,
    delivery: {
      sendAddressSeq: 11,
      returnAddressSeq: 21,
      sendCloseTemplateNo: 7002,
      returnFee: 2500,
      exchangeFee: 5000,
    },
    notificationItems: notices(14),
    ...more,
  })
  const cells: St11BulkCells = row.ok ? row.cells : {}
  return { fix: undefined, ...row, cells }
}

test('a row has all that the form takes', () => {
  const { cells } = rowOf({ origin: '국내' })
  expect(Object.keys(cells).every((header) => ST11_BULK_HEADERS.some((known) => known === header))).toBe(true)
  expect(cells).toMatchObject({
    카테고리코드: 1011,
    판매가: 21_400,
    기본즉시할인: '5350-01',
    재고수량: 9999,
    '판매자 상품코드': 'QV_W1A2B3C',
    원산지: '01',
    '원산지 상세지역': '',
    인증정보: '01|03\n02|03\n03|03\n04|05',
    고시항목코드14: 'N14',
    고시상세항목내용14: '상품상세설명 참조',
    '발송예정일 설정': 7003,
    '배송비 설정': '01',
    배송비: 0,
    도서산간배송비: '01-5000|02-5000',
    반품배송비: 2500,
    'A/S 안내정보': '상세설명 별도표기 (A/S 02-000-0000)',
  })
  expect(rowOf({ deliveryFee: 2500 }).cells).toMatchObject({
    '배송비 설정': '02',
    배송비: 2500,
    원산지: '03',
  })
})

test('only some kinds of pictures follow the first', () => {
  const images = ['1.webp', '2.gif?x=.jpg', '3.JPG?v=1', '4.png', '5.jpg'].map(
    (name) => `https://i.kr/${name}`,
  )
  expect(rowOf({ images }).cells).toMatchObject({
    '대표 이미지': images[0],
    '추가이미지 1': images[2],
    '추가이미지 2': images[3],
  })
  expect(rowOf({ images }).cells['추가이미지 3']).toBeUndefined()
})

test.each<[Partial<PreparedProduct>, Partial<St11BulkRowInput>, string]>([
  [{}, { notificationItems: notices(15) }, '11번가 고시 항목이 14개를 넘어 엑셀로 등록할 수 없습니다'],
  [{}, { name: '가'.repeat(256) }, '엑셀 셀은 255자를 초과할 수 없습니다 (상품명: 256자)'],
  [{ price: Number.NaN }, {}, '판매가·배송비를 계산할 수 없습니다'],
  [{ options: productOptions(['색'], { 빨강: [1, 0] }) }, {}, '재고가 없습니다'],
])('refuses %j %j', (product, more, reason) => {
  expect(rowOf(product, more)).toMatchObject({ ok: false, reason })
})

test('options, detail page and addresses are written into the product afterwards', () => {
  const options = productOptions(['색상'], { 빨강: [10_000, 5], 파랑: [10_500, 3] })
  const { cells, fix } = rowOf({ options })
  expect(cells.재고수량).toBe(1)
  if (!fix) throw new Error('no fix')
  expect(fix).toMatchObject({ stockQuantity: 8, sendCloseTemplateNo: 7002 })
  const registered = someDetail({ selling: { statusCode: '103', periodCode: '108' } })
  expect(st11BulkFixApplied(registered, fix)).toBe(false)
  const completed = applySt11BulkFix(registered, fix)
  expect(completed).toMatchObject({
    somethingElse: { kept: true },
    selling: { statusCode: '103', periodCode: '3y', endDate: '' },
    delivery: { charge: { chargeTypeCode: '01' }, sendAddressSeq: 11 },
    detailContent: { detail: '<p>머리</p>\n<p>캠핑 컵</p>', detailTypeCode: '13' },
  })
  expect(st11BulkFixApplied(completed, fix)).toBe(true)

  const different: [string, object][] = [
    ['the old period', { selling: { periodCode: '108' } }],
    ['another address', { delivery: { ...Object(completed.delivery), sendAddressSeq: 12 } }],
    ['no discount', { sellerDiscount: null }],
    ['another stock', { stockQuantity: 7 }],
    ['no options', { option: null }],
  ]
  for (const [name, change] of different) {
    expect(st11BulkFixApplied({ ...completed, ...change }, fix), name).toBe(false)
  }
})
