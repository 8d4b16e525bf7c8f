import { expect, test } from 'vitest'
import type { PreparedProduct } from '../../products/prepared-product'
import { SERVICE_CENTER_PHONE_MISSING } from '../../products/register-settings'
import { poolProducts } from '../../products/pool-product'
import { preparedProduct, productOptions } from '../../products/testing'
import { optionTemplate, textAxis } from '../options/testing'
import { buildTossPayload, prepareTossProduct, TOSS_BOOK_EXCLUDED, type TossPayloadInput } from './payload'
import { classifyTossRejection } from './rejection'
import { buildNoticeItems, pickNoticeCode, tossSearchTags } from './words'

const store = { serviceCenterPhone: '02-1' }
const category = (fullName: string) => ({ category: { id: '1', fullName } })

test.each<[string, Partial<PreparedProduct>]>([
  ['판매 가능한 상품이 아닙니다', { status: 'outofstock' }],
  ['대표이미지가 없습니다', { images: [] }],
  ['빈 옵션값이 있습니다', { options: productOptions(['색상'], { '?': [1000, 5] }) }],
  ['배송비가 올바르지 않습니다', poolProducts([{ ...preparedProduct(), deliveryFee: '2500' }])[0] ?? {}],
  [TOSS_BOOK_EXCLUDED, { naver: category(''), st11: category('도서 > 소설') }],
  ['상품명이 비어 있습니다', { title: '!!', titleWords: undefined }],
])('%s', (reason, change) => {
  // What is wrong with the product comes before what is wrong with the store.
  expect(prepareTossProduct(preparedProduct(change), {}, [])).toEqual({ ok: false, reason, scope: 'product' })
})

test('a store without a phone number gets no products, and only one path tells of books', () => {
  const product = preparedProduct({ naver: category('생활'), st11: category('도서') })
  expect(prepareTossProduct(product, { serviceCenterPhone: ' ' }, [])).toEqual({
    ok: false,
    reason: SERVICE_CENTER_PHONE_MISSING,
    scope: 'store',
  })
  expect(prepareTossProduct(product, store, ['캠핑'])).toMatchObject({ ok: true, tags: ['스텐컵'] })
})

test('tags are short, clean and each there once', () => {
  const tags = ['캠핑-컵', 'CUP', 'cup', '컵', '아주아주긴검색태그입니다', '금지어태그']
  const more = ['aa', 'bb', 'cc', 'dd', 'ee', 'ff', 'gg', 'hh', 'ii', 'jj']
  const product = preparedProduct({ tags: [...tags, ...more] })
  expect(tossSearchTags(product, [' 금지 ', ''])).toEqual(['캠핑컵', 'CUP', ...more.slice(0, 8)])
})

test('products are declared as any goods where that is allowed', () => {
  expect([['A', 'ETC_GOODS'], ['A', 'B'], []].map(pickNoticeCode)).toEqual(['ETC_GOODS', 'A', 'ETC_GOODS'])
  expect(buildNoticeItems([{ id: 3 }])).toEqual([{ id: 3, content: '상품 상세 참조' }])
})

const payload = (change: Partial<TossPayloadInput> = {}, product: Partial<PreparedProduct> = {}) =>
  buildTossPayload({
    product: preparedProduct({ price: 10_000, deliveryFee: 0, ...product }),
    store: {},
    name: '컵',
    tags: ['컵'],
    categoryId: 7,
    template: optionTemplate([textAxis('색상')]),
    notice: { code: 'ETC_GOODS', items: [] },
    delivery: { preparationDays: 2, deliveryCompanyId: 3, deliveryBlockedRegionPolicyId: 4 },
    returnPolicy: { exchangeRefundLocationId: 5, applicationTermDescription: '7일' },
    thumbnails: ['https://files.example/1'],
    detailHtml: '<p>',
    ...change,
  })
const policies = (fee: number, [back, exchange]: [number, number], islands = 5000) => ({
  body: {
    deliveryPolicy: {
      deliveryLocationId: null,
      deliveryFeeType: fee ? 'PAID' : 'FREE',
      deliveryFee: fee,
      jejuDeliveryFee: islands,
      islandsMountainsDeliveryFee: islands,
    },
    exchangeReturnPolicy: { refundOneWayDeliveryFee: back, exchangeRoundTripDeliveryFee: exchange },
  },
})
const transfer = { shippingTransferEnabled: true }

test.each([
  ['free', {}, 0, policies(0, [3500, 7000])],
  ['paid', {}, 3500, policies(3500, [4000, 8000])],
  ['taken out of the price', { store: transfer }, 0, policies(3000, [3500, 7000])],
  ['dearer on islands', { store: { area2extraFee: 4000 } }, 0, policies(0, [3500, 7000], 4000)],
  [
    'free on islands',
    {
      delivery: {
        preparationDays: 2,
        deliveryCompanyId: 3,
        deliveryBlockedRegionPolicyId: 4,
        jejuDeliveryFee: 0,
        islandsMountainsDeliveryFee: 0,
      },
    },
    0,
    policies(0, [3500, 7000], 0),
  ],
])('a delivery that is %s', (_, change, deliveryFee, expected) => {
  expect(payload(change, { deliveryFee })).toMatchObject(expected)
})

test('the price is that of the store, without what moves into the delivery', () => {
  const item = { originPrice: 21_400, regularSalePrice: 16_050 }
  expect(payload()).toMatchObject({ body: { items: [item], productManagementCode: 'QV_W1A2B3C' } })
  expect(payload({ store: transfer })).toMatchObject({
    body: { items: [{ ...item, regularSalePrice: 13_050 }] },
  })
  expect(payload({}, { price: 0 })).toEqual({ ok: false, reason: '상품 가격이 올바르지 않습니다' })
  for (const thumbnails of [[], [''], Array.from({ length: 11 }, () => 'x')]) {
    expect(payload({ thumbnails })).toMatchObject({ ok: false, reason: expect.stringContaining('1~10개') })
  }
})

test.each([
  [['상표권 침해', '카테고리 오류'], 'permanent'],
  [['판매제한'], 'permanent'],
  [['구매옵션과 카테고리'], 'option'],
  [['카테고리'], 'category'],
  [['텍스트가 이미지의 1 / 9 이상'], 'thumbnail'],
  [['텍스트', '1/9'], 'unknown'],
  [['가로 크기 600 미만'], 'detail'],
  [['세로 600'], 'unknown'],
  [[], 'unknown'],
])('%j is %s', (reasons, kind) => {
  expect(classifyTossRejection(reasons)).toBe(kind)
  expect(classifyTossRejection(reasons, 1)).toBe('permanent')
})
