/*
 * Compares a product's words with other texts, both to drop what was already used and to narrow a
 * category's attributes. Removing compares whole words, while the attribute filter also accepts a
 * text that merely contains the other. Both ignore case and leave their input unchanged, but
 * attributes that match by name are passed on as the same objects.
 */
import { isRecord } from '../../base/checks'
import type { NaverListing } from '../prepared-product'
import type { CategoryAttribute, CategoryAttributeValue, PrepareInput } from './types'

const wordsOf = (text: string) => text.toLowerCase().split(/\s+/)

/**
 * Removes what earlier steps have used: single words in the mode `word`, and in the mode `phrase` only phrases that say
 * nothing new.
 */
export function removeOverlapWords(
  values: readonly string[],
  excludeWords: readonly string[],
  mode: 'word' | 'phrase' = 'word',
): string[] {
  // Excluded phrases count word by word: 원목 수납 선반 bars each of its three words. Empty pieces from
  // blanks are dropped, or they would count as used.
  const used = new Set(excludeWords.flatMap(wordsOf).filter(Boolean))
  // This copy keeps blank and untrimmed values, which the word mode below would clean up.
  if (used.size === 0) return [...values]
  if (mode === 'phrase') return values.filter((value) => !wordsOf(value).every((word) => used.has(word)))
  return values
    .map((value) =>
      value
        .split(/\s+/)
        .filter((word) => !used.has(word.toLowerCase()))
        .join(' ')
        .trim(),
    )
    .filter(Boolean)
}

/** Whether values are chosen from a list. */
export const isSelectable = ({ attributeClassificationType: type }: CategoryAttribute): boolean =>
  type === 'SINGLE_SELECT' || type === 'MULTI_SELECT'

/**
 * A missing value becomes an empty text, which is too short to match anything.
 */
export const valueText = ({ minAttributeValue }: CategoryAttributeValue): string =>
  String(minAttributeValue ?? '')

type Tagged = Pick<PrepareInput, 'title' | 'tags'> & { naver?: Pick<NaverListing, 'tags'> }

/** Leaves the attributes and values that the product's words speak of. */
export function filterCategoryAttrsByProduct(
  categoryAttrs: readonly CategoryAttribute[],
  product: Tagged,
): CategoryAttribute[] {
  const tags: unknown[] = [...(product.tags ?? []), ...(product.naver?.tags ?? [])]
  // One-letter words are dropped because they would be contained in far too many names and values.
  const words = [product.title, ...tags.map(tagText)]
    .join(' ')
    .toLowerCase()
    .split(/[\s,/\-·]+/)
    .filter((word) => word.length >= 2)
  const isNamed = (text: string) => {
    const lower = text.toLowerCase()
    // It must work in both directions: the word 티셔츠 is part of the name 티셔츠 핏, while the value 혼방
    // is part of the word 면혼방.
    return lower.length >= 2 && words.some((word) => word.includes(lower) || lower.includes(word))
  }
  return categoryAttrs.filter(isSelectable).flatMap((attribute) => {
    // A match by name keeps all values, as the product's words may not say which one fits.
    // Otherwise only matching values stay, in a copy, and an attribute left without values is
    // dropped.
    if (isNamed(attribute.attributeName)) return [attribute]
    const attributeValues = (attribute.attributeValues ?? []).filter((value) => isNamed(valueText(value)))
    return attributeValues.length > 0 ? [{ ...attribute, attributeValues }] : []
  })
}

/**
 * A tag may be a plain text or a record with `text`. Anything else gives an empty text, which the
 * length filter on words removes.
 */
function tagText(tag: unknown): string {
  const text = isRecord(tag) ? tag.text : tag
  return typeof text === 'string' ? text : ''
}

/** The values that mean "something else". */
export const collectEtcValues = (categoryAttrs: readonly CategoryAttribute[]): CategoryAttributeValue[] =>
  categoryAttrs
    .filter(isSelectable)
    .flatMap(({ attributeValues }) => attributeValues ?? [])
    .filter((value) => valueText(value) === '기타')
