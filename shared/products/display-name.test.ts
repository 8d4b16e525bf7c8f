import { expect, test } from 'vitest'
import { cleanProductName, drawProductName } from './display-name'

const product = {
  title: '캠핑 스텐 컵 300ml 2개!',
  titleWords: { core: '캠핑 컵', specs: ['300ml', ' '], modifiers: ['가벼운', '예쁜'], keywords: ['스텐컵'] },
}
const drawing =
  (...numbers: number[]) =>
  () =>
    numbers.shift() ?? 0.99

test('a drawn name always has the core and the sizes', () => {
  expect(drawProductName(product, [], () => 0.99)).toBe('캠핑 컵 300ml')
  expect(drawProductName(product, [], () => 0)).toBe('가벼운 스텐컵 캠핑 컵 300ml')
  expect(drawProductName(product, [], drawing(0.69, 0.9, 0.1, 0, 0.5))).toBe('예쁜 캠핑 컵 300ml 스텐컵')
})

test('words that say nothing new are left out', () => {
  const titleWords = { ...product.titleWords, modifiers: ['컵 캠핑'], keywords: ['300ML'] }
  expect(drawProductName({ ...product, titleWords }, [], () => 0)).toBe('캠핑 컵 300ml')
})

test('without prepared words, or when none may stay, the name is the title', () => {
  expect(drawProductName({ title: product.title })).toBe('캠핑 스텐 컵 300ml 2개')
  expect(drawProductName(product, ['캠핑 컵', '300ML'], () => 0.99)).toBe('캠핑 스텐 컵 2개')
  expect(drawProductName({ title: '★★' })).toBeUndefined()
})

test.each([
  ['정품 KC컵(대) 1+1', ['kc', ' '], '정품 컵(대) 1+1'],
  ['C.D와 CXD', ['c.d'], '와 CXD'],
  [`${'가'.repeat(99)} 나`, [], '가'.repeat(99)],
])('%s is cleaned', (title, forbidden, name) => {
  expect(cleanProductName(title, forbidden)).toBe(name)
})
