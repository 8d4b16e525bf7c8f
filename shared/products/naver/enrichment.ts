import type { StoreSettingsView } from '../../stores/store-record'
import type { NaverTag, PreparedProduct } from '../prepared-product'
import { makeChannelTitle, makePageTitle, makeSeoDescription, type Random, shuffle } from './search-texts'

/** What a product gets after its registration, so that shoppers find it. Kept in a file until it has been written. */
export interface ProductEnrichment {
  /** The name that shoppers see. Empty when no word is left for it. */
  channelProductName: string
  pageTitle: string
  metaDescription: string
  sellerTags: { text: string; code?: number }[]
  attributes: { attributeSeq: number; attributeValueSeq: number }[]
  /** The extra delivery fee to islands. */
  area2extraFee: number
}

const STANDARD_AREA_FEE = 5000
const MOST_TAGS = 10

/** `random` decides the order of words and tags, so that the shops' products do not all have the same names. */
export function buildEnrichment(
  { title, titleWords, tags, naver }: PreparedProduct,
  store: Pick<StoreSettingsView, 'area2extraFee'>,
  forbiddenWords: readonly string[],
  random: Random = Math.random,
): ProductEnrichment {
  const { core = '', keywords = [], modifiers = [], specs = [] } = titleWords ?? {}
  const words = { core, keywords, modifiers, specs }
  const channelProductName = makeChannelTitle(words, forbiddenWords, naver.category.fullName, random)
  return {
    channelProductName,
    sellerTags: makeNaverSellerTags(naver.manutags, naver.tags, random),
    pageTitle: makePageTitle(channelProductName, title, words),
    metaDescription: makeSeoDescription(title, tags ?? [], words),
    attributes: (naver.attributes ?? [])
      .filter(({ seq, valueSeq }) => Number.isFinite(seq) && Number.isFinite(valueSeq))
      .map(({ seq, valueSeq }) => ({ attributeSeq: seq, attributeValueSeq: valueSeq })),
    area2extraFee: store.area2extraFee ?? STANDARD_AREA_FEE,
  }
}

/** Tags that the manufacturer's products have go first. */
export function makeNaverSellerTags(
  manufacturerTags: readonly NaverTag[] = [],
  naverTags: readonly NaverTag[] = [],
  random: Random,
): ProductEnrichment['sellerTags'] {
  const taken = new Map<string, ProductEnrichment['sellerTags'][number]>()
  for (const { text, code } of [...shuffle(manufacturerTags, random), ...shuffle(naverTags, random)]) {
    const trimmed = typeof text === 'string' ? text.trim() : ''
    const key = trimmed.toLowerCase()
    if (trimmed !== '' && !taken.has(key)) taken.set(key, { text: trimmed, code })
  }
  return [...taken.values()].slice(0, MOST_TAGS)
}
