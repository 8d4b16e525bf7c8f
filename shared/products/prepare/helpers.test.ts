/*
 * Pins down the text helpers of the preparation with small inputs: dropping used words, narrowing
 * attributes to a product's words, and getting JSON out of a model's answer.
 */
import { expect, test } from 'vitest'
import { collectEtcValues, filterCategoryAttrsByProduct, removeOverlapWords } from './helpers'
import { stripCodeFences } from './strip-code-fences'
import type { CategoryAttribute } from './types'

test('words that were used before are removed', () => {
  // An exclusion of blanks holds no word, so even the untrimmed and the empty value come back as
  // they were.
  const list = [' 선반 ', '']
  expect(removeOverlapWords(list, [' '])).toEqual(list)
  expect(removeOverlapWords(['꽃무늬 실내화 2켤레', '2켤레'], ['2켤레'])).toEqual(['꽃무늬 실내화'])
  // The first phrase goes because both its words are used, and the last because case is ignored.
  // The third stays: its leading blank splits off an empty word, which never counts as used.
  const phrases = ['수납 선반', '수납 바구니', ' 수납 선반', 'LED 선반']
  expect(removeOverlapWords(phrases, ['원목 수납 선반', 'led'], 'phrase')).toEqual([
    '수납 바구니',
    ' 수납 선반',
  ])
})

const attribute = (name: string, type: string, ...values: string[]): CategoryAttribute => ({
  attributeSeq: 1,
  attributeName: name,
  attributeClassificationType: type,
  attributeValues: values.map((text, index) => ({
    attributeSeq: 1,
    attributeValueSeq: index + 1,
    minAttributeValue: text,
  })),
})

test('the attributes that the words of a product speak of are found', () => {
  const attributes = [
    attribute('티셔츠 핏', 'SINGLE_SELECT', '루즈핏', '기타'),
    attribute('소매기장', 'SINGLE_SELECT', '반팔', '긴팔'),
    attribute('소재', 'MULTI_SELECT', '면', '혼방'),
    attribute('반팔 길이', 'RANGE', '반팔', '기타'),
    attribute('무늬', 'MULTI_SELECT', '체크'),
  ]
  // The words are 면혼방, 반팔 and 티셔츠. The first attribute matches by name and so keeps both values;
  // the others keep only values that match. 면 is too short to count, and RANGE is not chosen from
  // a list.
  const found = filterCategoryAttrsByProduct(attributes, { title: '면혼방 반팔 티셔츠' })
  expect(
    found.map(({ attributeName, attributeValues }) => [
      attributeName,
      ...(attributeValues ?? []).map(({ minAttributeValue }) => minAttributeValue),
    ]),
  ).toEqual([
    ['티셔츠 핏', '루즈핏', '기타'],
    ['소매기장', '반팔'],
    ['소재', '혼방'],
  ])
  // Two attributes offer 기타, but the one in the RANGE attribute is not collected.
  expect(collectEtcValues(attributes)).toHaveLength(1)
})

test.each([
  ['<think>{"a":0}</think>Here: ```json\n{"a": 1}\n```', '{"a": 1}'],
  ['<think>nothing yet', '{}'],
  ['Sure! {"a":["x, y: z"]} Done.', '{"a":["x, y: z"]}'],
  ['{\n// note\nname: "a", tags: ["b"]}', '{\n"name": "a", "tags": ["b"]}'],
  ['{ {"a": 1} }', '{"a": 1}'],
  ['{"a": "b" "c": [1, 2], "d": 1.5}', '{"a": "b", "c": [1, 2], "d": 1.5}'],
])('JSON is found in what a model writes: %j', (text, json) => {
  expect(stripCodeFences(text)).toBe(json)
})
