import { expect, test } from 'vitest'
import type { NaverTag, TitleWords } from '../prepared-product'
import { preparedProduct } from '../testing'
import { buildEnrichment, makeNaverSellerTags } from './enrichment'
import {
  limitRepeatedKeywords,
  makeChannelTitle,
  makePageTitle,
  makeSeoDescription,
  shuffle,
} from './search-texts'

const words = (more: Partial<TitleWords>): TitleWords => ({
  core: '',
  keywords: [],
  modifiers: [],
  specs: [],
  ...more,
})
/** Leaves every list as it is. */
const inOrder = () => 0.999

test.each<[string, Partial<TitleWords>, string[]?, string?]>([
  [
    '차량 정리함 대형 접이식',
    { core: '차량 정리함', specs: ['대형'], keywords: ['트렁크정리함'], modifiers: ['접이식'] },
    [],
    '생활/건강>자동차용품>수납용품>트렁크정리함',
  ],
  ['USB 충전기 케이블', { core: 'USB 충전기', keywords: ['usb 케이블'] }],
  ['텐트 캠핑텐트', { core: '무료배송 텐트', keywords: ['캠핑텐트'] }, ['무료', '']],
  ['', { core: '무료 텐트' }, ['무료', '텐트']],
  // The category's own words leave the rest only.
  ['텐트 대형텐트', { core: '텐트', specs: ['텐트', '대형텐트'] }, [], '캠핑>텐트'],
  [
    '가'.repeat(20) + ' ' + 'a'.repeat(20),
    { core: '가'.repeat(20), specs: ['a'.repeat(20), 'b'.repeat(10)] },
  ],
  ['a'.repeat(60), { core: 'a'.repeat(60) }],
])('the name %j', (name, title, forbidden = [], path) => {
  expect(makeChannelTitle(words(title), forbidden, path, inOrder)).toBe(name)
})

test('a word that stands in two others is not repeated again', () => {
  const repeated = ['후드티', '후드티세트', '오버핏후드티', '후드티셔츠']
  expect(limitRepeatedKeywords(repeated)).toEqual(['후드티', '후드티세트'])
})

test('a shuffle draws once for each item, the last first', () => {
  const draws = [0, 0.5, 0, 0]
  expect(shuffle(['a', 'b', 'c', 'd'], () => draws.shift() ?? 1)).toEqual(['c', 'd', 'b', 'a'])
  expect(draws).toEqual([])
})

const tags = (count: number, name: string): NaverTag[] =>
  Array.from({ length: count }, (_, index) => ({ text: `${name}${index}`, code: index }))

test('tags of the manufacturer go first, and none appears twice', () => {
  const codes = (manufacturer: NaverTag[], naver: NaverTag[]) =>
    makeNaverSellerTags(manufacturer, naver, inOrder).map(({ text }) => text[0])
  expect(codes(tags(12, 'm'), tags(5, 'n')).join('')).toBe('m'.repeat(10))
  expect(codes(tags(3, 'm'), tags(9, 'n')).join('')).toBe('mmmnnnnnnn')
  const same = makeNaverSellerTags([{ text: ' Camping ', code: 1 }], [{ text: 'camping', code: 2 }], inOrder)
  expect(same).toEqual([{ text: 'Camping', code: 1 }])
})

test('search engines get the words that are not in the name', () => {
  const title = makePageTitle('차량 정리함 대형 접이식', '차량 트렁크 정리함 대형 박스', {
    keywords: ['트렁크정리함'],
    modifiers: ['접이식'],
  })
  expect(title).toBe('차량 정리함 대형 접이식 트렁크 박스 트렁크정리함')
  expect(makePageTitle('', '컵', { keywords: ['a'.repeat(99), 'b'], modifiers: ['c'] })).toBe('컵 c')

  const more = { keywords: ['keyword'], modifiers: ['modifier'], specs: ['10cm'] }
  expect(makeSeoDescription('컵', ['key', 'new'], more)).toBe('컵 keyword modifier 10cm new')
  expect(makeSeoDescription('가'.repeat(120), [], more)).toBe(`${'가'.repeat(120)} modifier 10cm`)
  expect(makeSeoDescription('가'.repeat(170), [], more)).toBe(`${'가'.repeat(157)}...`)
})

test('a product that was never prepared gets what its title gives', () => {
  const { naver } = preparedProduct()
  const product = preparedProduct({ titleWords: undefined, naver: { category: naver.category } })
  expect(buildEnrichment(product, {}, [])).toEqual({
    channelProductName: '',
    pageTitle: product.title,
    metaDescription: expect.stringContaining(product.title),
    sellerTags: [],
    attributes: [],
    area2extraFee: 5000,
  })
})
