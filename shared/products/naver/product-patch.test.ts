import { expect, test } from 'vitest'
import type { ProductEnrichment } from './enrichment'
import {
  applyEnrichment,
  convertibleDetailHtml,
  type EnrichmentPart,
  enrichmentRetryPlan,
} from './product-patch'

const enrichment: ProductEnrichment = {
  channelProductName: '캠핑 컵',
  pageTitle: '제목',
  metaDescription: '설명',
  sellerTags: [{ text: '캠핑', code: 7 }],
  attributes: [
    { attributeSeq: 1, attributeValueSeq: 11 },
    { attributeSeq: 1, attributeValueSeq: 12 },
    { attributeSeq: 2, attributeValueSeq: 21 },
    { attributeSeq: 2, attributeValueSeq: 21 },
    { attributeSeq: 2, attributeValueSeq: 22 },
    { attributeSeq: 9, attributeValueSeq: 91 },
  ],
  area2extraFee: 4000,
}
const value = (attributeSeq: number, attributeValueSeq: number, more = {}) => ({
  attributeSeq,
  attributeValueSeq,
  ...more,
})
const attributes = [
  { id: 1, attributeClassificationType: 'SINGLE_SELECT', attributeValues: [value(1, 11), value(1, 12)] },
  {
    id: 2,
    attributeClassificationType: 'MULTI_SELECT',
    attributeValues: [value(2, 21, { name: '스텐' }), value(2, 22, { deleted: true })],
  },
]
const form = {
  product: {
    id: 7001,
    detailContent: { editorType: 'NONE', productDetailInfoContent: '<p>컵</p>' },
    detailAttribute: { seoInfo: { sellerTags: ['old'], other: 1 }, productAttributes: ['old'], kept: 1 },
    deliveryInfo: {
      claimDeliveryInfo: {
        shippingAddressId: 11,
        shippingAddress: { id: 11 },
        returnAddressId: 12,
        returnAddress: { id: 12 },
      },
    },
  },
  singleChannelProductMap: { STOREFARM: { channelProductName: '', kept: 1 }, WINDOW: {} },
  simpleAccountInfo: {},
}
const options = { document: { components: [1] }, addresses: { shippingAddressId: 13, returnAddressId: 12 } }

test('an enrichment is written into the form, and the rest of it stays', () => {
  const before = structuredClone(form)
  const body = applyEnrichment(form, '7001', enrichment, attributes, options)
  expect(form).toEqual(before)
  expect(body).toEqual({
    product: {
      id: 7001,
      detailContent: {
        editorType: 'SEONE',
        productDetailInfoContent: JSON.stringify({ json: '{"components":[1]}' }),
      },
      detailAttribute: {
        seoInfo: { pageTitle: '제목', metaDescription: '설명', sellerTags: [{ text: '캠핑', code: 7 }] },
        productAttributes: [
          {
            attributeValue: value(1, 11),
            exposureOrder: 1,
            id: { targetNo: 7001, attributeValueId: value(1, 11) },
          },
          {
            attributeValue: value(2, 21, { name: '스텐' }),
            exposureOrder: 2,
            id: { targetNo: 7001, attributeValueId: value(2, 21) },
          },
        ],
        kept: 1,
      },
      deliveryInfo: {
        deliveryFee: { deliveryFeeByArea: { deliveryAreaType: 'AREA_2', area2extraFee: 4000 } },
        claimDeliveryInfo: { shippingAddressId: 13, returnAddressId: 12, returnAddress: { id: 12 } },
      },
    },
    savedTemplate: {},
    singleChannelProductMap: {
      STOREFARM: { selfProductNameUsable: true, channelProductName: '캠핑 컵', kept: 1 },
      WINDOW: {},
    },
  })
})

test('parts that the center refuses stay as they are, and so does a name without words', () => {
  const drop = new Set<EnrichmentPart>(['tags', 'attributes', 'name', 'detail', 'addresses'])
  const body = applyEnrichment(form, '7001', enrichment, attributes, { ...options, drop })
  const { detailContent, detailAttribute } = form.product
  expect(body.singleChannelProductMap).toEqual(form.singleChannelProductMap)
  expect(body.product).toMatchObject({
    detailContent,
    detailAttribute: {
      seoInfo: { pageTitle: '제목', sellerTags: ['old'] },
      productAttributes: detailAttribute.productAttributes,
    },
    deliveryInfo: form.product.deliveryInfo,
  })
  const nameless = applyEnrichment(form, '7001', { ...enrichment, channelProductName: '' }, [])
  expect(nameless.singleChannelProductMap).toEqual(form.singleChannelProductMap)
})

test.each([
  [{ editorType: 'NONE', productDetailInfoContent: '<p>' }, '<p>'],
  [{ editorType: 'SE2', editorTypeForEditor: 'NONE', productDetailInfoContent: '<p>' }, '<p>'],
  [{ editorType: 'SEONE', productDetailInfoContent: '<p>' }, undefined],
  [{ editorType: 'NONE', productDetailInfoContent: ' ' }, undefined],
])('of %j the center converts %s', (detailContent, html) => {
  expect(convertibleDetailHtml({ product: { detailContent } })).toBe(html)
})

const tagsRefused = { name: 'product.detailAttribute.seoInfo.sellerTags[0]', message: '금지어' }
test.each<[unknown, EnrichmentPart[], object]>([
  [
    [tagsRefused, { name: 'returnAddress' }],
    ['name'],
    { retry: true, drop: new Set(['name', 'tags', 'addresses']) },
  ],
  [[tagsRefused], ['tags'], { retry: false, reason: '금지어' }],
  [[tagsRefused, { name: 'salePrice', type: 'MAX' }], [], { retry: false, reason: '금지어, salePrice' }],
  [[], [], { retry: false, reason: '상품 보강 요청을 처리할 수 없습니다' }],
  [undefined, [], { retry: false, reason: '상품 보강 요청을 처리할 수 없습니다' }],
])('after the refusal %j', (inputs, tried, plan) => {
  expect(enrichmentRetryPlan(inputs, new Set(tried))).toEqual(plan)
})
