/*
 * Offers the model the attribute values that the title names, or every selectable one when it
 * names none, and maps the answer back to the center's numbers. The offered attributes serve
 * twice, as lines of the request and as the lookup that filters the answer, so the model can only
 * pick what it was shown. One value meaning "something else" may then be added for an attribute
 * left without a choice. A failing model call reaches the caller.
 */
import { isRecord, textFrom } from '../../../base/checks'
import { collectEtcValues, filterCategoryAttrsByProduct, isSelectable, valueText } from '../helpers'
import { SYSTEM_ATTRIBUTES } from '../prompts'
import type { CategoryAttribute, CategoryAttributeValue, LlmCaller, PrepareInput } from '../types'
import { categoryText } from './words-content'

export interface SelectedAttribute extends CategoryAttributeValue {
  /** Absent on the one value that means "something else", which is passed on as the center gave it. */
  attributeName?: string
}

/** Chooses values of the category's attributes that the title speaks of. */
export async function selectAttributes(
  llmCaller: LlmCaller,
  product: PrepareInput,
  categoryAttributes: readonly CategoryAttribute[] | null | undefined,
  appendEtcValues = true,
  systemPromptOverride = SYSTEM_ATTRIBUTES,
): Promise<{ attributeValues: SelectedAttribute[] }> {
  const all = categoryAttributes ?? []
  const named = filterCategoryAttrsByProduct(all, product)
  // The title 반팔 티셔츠 narrows the sleeve attribute to 반팔; the title 모자 names nothing, so all its
  // values are offered.
  const offered = named.length > 0 ? named : all.filter(isSelectable)
  if (offered.length === 0) return { attributeValues: [] }
  const answer = await llmCaller({
    systemPrompt: systemPromptOverride,
    userContent: [
      `- 상품 ID: ${product.productId}`,
      `- 상품명: ${product.title}`,
      `- 카테고리: ${categoryText(product)}`,
      `- 선택 가능한 속성 목록:\n${offered.map(attributeLine).join('\n')}`,
    ].join('\n'),
    temperature: 0,
  })
  const attributeValues = chosenValues(answer.attributeValues, offered)
  const chosen = new Set(attributeValues.map(({ attributeSeq }) => attributeSeq))
  // Searched in all attributes, not just the offered ones, and at most one is added: the first
  // whose attribute has no chosen value.
  const other = collectEtcValues(all).find(({ attributeSeq }) => !chosen.has(attributeSeq))
  return { attributeValues: appendEtcValues && other ? [...attributeValues, other] : attributeValues }
}

/**
 * The value texts must come from valueText here and in chosenValues alike, because answers are
 * matched by exact text.
 */
function attributeLine({
  attributeName,
  attributeClassificationType: type,
  attributeValues,
}: CategoryAttribute) {
  const values = (attributeValues ?? []).map(valueText).join(', ')
  return `${attributeName} (${type === 'SINGLE_SELECT' ? '단일선택' : '복수선택'}): ${values}`
}

/** Reads the answer, and takes only what was offered. */
function chosenValues(answer: unknown, offered: readonly CategoryAttribute[]): SelectedAttribute[] {
  // A Map has no inherited keys, so an answered name such as __proto__ finds nothing.
  const attributes = new Map(
    offered.map((attribute) => [
      attribute.attributeName,
      {
        attributeSeq: attribute.attributeSeq,
        values: new Map((attribute.attributeValues ?? []).map((value) => [valueText(value), value])),
      },
    ]),
  )
  return (Array.isArray(answer) ? answer : []).flatMap((entry: unknown) => {
    if (!isRecord(entry)) return []
    // Both the short field names and those of the center are accepted.
    const attributeName = entry.name ?? entry.attributeName
    if (typeof attributeName !== 'string') return []
    const text = textFrom(entry.value ?? entry.attributeValueName ?? entry.minAttributeValue) ?? ''
    const attribute = attributes.get(attributeName)
    const value = attribute?.values.get(text)
    // Written as a negated comparison, so that a missing or NaN number is refused as well as zero.
    if (!attribute || !value || !(attribute.attributeSeq > 0 && value.attributeValueSeq > 0)) return []
    return [
      {
        ...value,
        attributeSeq: attribute.attributeSeq,
        attributeName,
        minAttributeValue: text,
        exposureOrder: value.exposureOrder ?? 0,
      },
    ]
  })
}
