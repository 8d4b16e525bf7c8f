import { expect, test } from 'vitest'
import { preparedProduct } from '../../products/testing'
import { categoryRules, tossCategories } from './category'
import {
  buildReclassifyPrompt,
  buildVerifyPrompt,
  pickReclassifiedLeaf,
  pickVerifiedLeaf,
} from './category-prompts'
import { leafOf } from './category-tables'

const SHIRT = '의류 > 티셔츠'
const rules = categoryRules({
  leaves: [
    leafOf(1001, `${SHIRT} > 반소매 티셔츠`),
    leafOf(1002, `${SHIRT} > 긴소매 티셔츠`),
    leafOf(1003, `${SHIRT} > 민소매 티셔츠`),
    leafOf(2001, '생활용품 > 수납용품 > 바구니'),
    leafOf(2002, '생활용품 > 수납용품 > 리빙박스'),
    leafOf(3001, '가구 > 의자'),
    // Nothing tells which one is meant.
    leafOf(4001, '취미 > 낚시 > 낚싯대'),
    leafOf(4002, '취미 > 낚시 > 낚싯대'),
  ],
  naver: new Map([['50000001', 1001]]),
  eleven: new Map([
    ['11', 2001],
    ['12', 2001],
    ['13', 9999],
  ]),
  elevenOverrides: new Map([['12', 3001]]),
})

const at = (id: string, fullName = '') => ({ category: { id, fullName } })
const nowhere = at('')

test.each([
  ['a title that says nothing', '면 상의', 1001],
  ['another word for a sibling', '남자 긴팔 셔츠', 1002],
  ['two siblings alike', '긴팔 나시 모음', 1001],
  ['its own name', '반팔 긴팔 모음', 1001],
  ['no title', '  ', 1001],
])('a leaf gives way only to the sibling that the title clearly names: %s', (_, title, expected) => {
  expect(rules.refineLeafByTitle(1001, title)).toBe(expected)
})

test.each([
  ['approved', { toss: at('77'), st11: at('11') }, { categoryId: 77, source: 'approved' }],
  ['not approved', { toss: at('0'), st11: at('11') }, { categoryId: 2001, source: 'st11map' }],
  ['corrected', { st11: at('12'), naver: at('50000001') }, { categoryId: 3001, source: 'st11override' }],
  ['not in the tree', { st11: at('13') }, { categoryId: 9999, source: 'st11map' }],
  [
    'known from SmartStore',
    { naver: at('50000001', '의류>티셔츠') },
    { categoryId: 1001, source: 'naver-map', sourcePath: '의류>티셔츠' },
  ],
  [
    'found by its path',
    { naver: at('x', '생활용품>수납용품>리빙박스') },
    { categoryId: 2002, source: 'path', sourcePath: '생활용품>수납용품>리빙박스' },
  ],
  ['found twice', { naver: at('x', '취미>낚시>낚싯대') }, undefined],
  ['like nothing', { naver: at('x', '식품>과일') }, undefined],
  ['unknown', {}, undefined],
])('a category that is %s', (_, more, expected) => {
  const product = preparedProduct({ title: '물건', naver: nowhere, st11: undefined, ...more })
  expect(rules.resolveTossCategory(product)).toEqual(expected)
})

const asked = { categoryId: 1001, title: '긴소매 셔츠', sourcePath: '생활용품>바구니' }

test('the language model chooses only among siblings and leaves with the same words', () => {
  const question = buildVerifyPrompt(rules, asked)!
  expect(question.candidates.map(({ id }) => id)).toEqual([1001, 1002, 1003, 2001, 2002])
  expect(question.prompt).toContain(`현재 카테고리: ${SHIRT} > 반소매 티셔츠`)
  expect(question.prompt).toContain('\n2001=생활용품 > 수납용품 > 바구니')
  const pick = (answer: string) => pickVerifiedLeaf(rules, answer, { ...asked, ...question })
  expect(['2001, 2002', '3001', '1234567', 'id2001', 'NONE'].map(pick)).toEqual([
    2001, 1001, 1001, 1001, 1001,
  ])

  expect(buildVerifyPrompt(rules, { ...asked, title: ' ' })).toBeUndefined()
  expect(buildVerifyPrompt(rules, { categoryId: 3001, title: '나무' })).toBeUndefined()
})

test('a refused leaf is never chosen again', () => {
  const question = buildReclassifyPrompt(rules, asked)!
  expect(question.candidates.map(({ id }) => id)).toEqual([1002, 1003, 2001, 2002])
  const pick = (answer: string, title = asked.title) =>
    pickReclassifiedLeaf(rules, answer, { ...asked, title, ...question })
  expect(['2001', 'none', '1001', '3001', '?'].map((answer) => pick(answer))).toEqual([
    2001,
    undefined,
    undefined,
    undefined,
    undefined,
  ])
  // The title leads back to it.
  expect(pick('1003', '반소매')).toBe(1003)
  expect(buildReclassifyPrompt(rules, { categoryId: 3001, title: '나무' })).toBeUndefined()
})

test('the shipped tables fit together', () => {
  const { leafPath, resolveTossCategory } = tossCategories()
  const product = preparedProduct({ naver: at('50000151'), st11: undefined })
  expect(leafPath(resolveTossCategory(product)!.categoryId)).toContain('노트북')
  expect(leafPath(resolveTossCategory({ ...product, st11: at('1009227') })!.categoryId)).toContain('밀대')
})
