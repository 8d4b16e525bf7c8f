/*
 * Checks how values are offered to the model and how its answer is read back, using a scripted
 * model that records its requests. The three attributes cover a single choice, a multiple choice
 * and a range, which is not offered.
 */
import { expect, test } from 'vitest'
import { model } from '../testing'
import type { CategoryAttribute } from '../types'
import { fetchAndSelectAttributes } from './fetch-and-select-attributes'
import { selectAttributes } from './select-attributes'

/**
 * Value numbers follow from the attribute's: 10, 11 and 12 for the first attribute, 20 and 21 for
 * the second.
 */
const attribute = (seq: number, name: string, type: string, ...values: string[]): CategoryAttribute => ({
  attributeSeq: seq,
  attributeName: name,
  attributeClassificationType: type,
  attributeValues: values.map((text, index) => ({
    attributeSeq: seq,
    attributeValueSeq: seq * 10 + index,
    minAttributeValue: text,
  })),
})
const attributes = [
  attribute(1, '소매기장', 'SINGLE_SELECT', '반팔', '긴팔', '기타'),
  attribute(2, '무늬', 'MULTI_SELECT', '체크', '기타'),
  attribute(3, '길이', 'RANGE', '100'),
]
const product = { productId: 'W000001', title: '반팔 티셔츠', category: { id: '5', fullName: '패션>티셔츠' } }

// The title contains only 반팔, so 긴팔 and 체크 are refused although the category has them. The second
// entry shows the alternative field names, and the bare string is skipped. The 기타 added at the end
// is number 21 of the second attribute, since the first already has a value.
test('only values that were offered are taken', async () => {
  const { ask, requests } = model({
    attributeValues: [
      { name: '소매기장', value: '긴팔' },
      { attributeName: '소매기장', attributeValueName: '반팔' },
      { name: '무늬', value: '체크' },
      { name: '__proto__', value: 'x' },
      '반팔',
    ],
  })
  const { attributeValues } = await fetchAndSelectAttributes(ask, async () => attributes, product)
  expect(attributeValues).toEqual([
    {
      attributeSeq: 1,
      attributeName: '소매기장',
      attributeValueSeq: 10,
      minAttributeValue: '반팔',
      exposureOrder: 0,
    },
    { attributeSeq: 2, attributeValueSeq: 21, minAttributeValue: '기타' },
  ])
  expect(requests).toMatchObject([
    {
      userContent:
        '- 상품 ID: W000001\n- 상품명: 반팔 티셔츠\n- 카테고리: 패션>티셔츠\n- 선택 가능한 속성 목록:\n소매기장 (단일선택): 반팔',
      temperature: 0,
    },
  ])
})

// No value occurs in the title 모자, so both selectable attributes are offered whole. An answer that
// is not a list gives no values, and the last argument keeps 기타 from being added.
test('everything is offered when the title names nothing', async () => {
  const { ask, requests } = model({ attributeValues: '반팔' })
  const answer = await selectAttributes(ask, { ...product, title: '모자' }, attributes, false)
  expect(answer).toEqual({ attributeValues: [] })
  expect(requests[0]?.userContent).toContain(
    '소매기장 (단일선택): 반팔, 긴팔, 기타\n무늬 (복수선택): 체크, 기타',
  )
})

// Covers a category without an id, missing attributes, and a range alone. Here not even a 기타 value
// is added.
test('without anything to choose the model is not asked', async () => {
  const none = { attributeValues: [] }
  const unasked = async () => Promise.reject(new Error('asked'))
  expect(await fetchAndSelectAttributes(model().ask, unasked, { ...product, category: {} })).toEqual(none)
  expect(await selectAttributes(model().ask, product, undefined)).toEqual(none)
  expect(await selectAttributes(model().ask, product, attributes.slice(2))).toEqual(none)
})
