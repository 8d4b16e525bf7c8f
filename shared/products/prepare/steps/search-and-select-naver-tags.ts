/*
 * Looks up one keyword at a time until the candidates suffice, then has the model choose among
 * them. A TagPool shared by all lookups keeps the candidates free of repeated codes and of tags
 * the product has already. Errors of the searcher reach the caller, whereas a failed choice leaves
 * the candidates with an empty selection.
 */
import type { NaverTag } from '../../prepared-product'
import type { LlmCaller, PrepareInput } from '../types'
import { categoryWord, TagPool } from './naver-tag-groups'
import { selectNaverTags } from './select-naver-tags'

const SELLER_TAGS = 3
const ENOUGH_CANDIDATES = 30

/** Finds search tags one word after another, and stops as soon as there are enough to choose from. */
export async function searchAndSelectNaverTags(
  llmCaller: LlmCaller,
  naverTagSearcher: (keywords: string[]) => Promise<readonly NaverTag[]>,
  product: PrepareInput,
  existingManuTags: readonly NaverTag[],
  coreKeywords: readonly string[] = [],
  systemPromptOverride?: string,
): Promise<{ selectedTags: NaverTag[]; candidates: NaverTag[] }> {
  const pool = new TagPool(existingManuTags)
  const sellerTags = (product.tags ?? []).slice(0, SELLER_TAGS)
  const candidates: NaverTag[] = []
  // The order decides which words are looked up at all: core keywords come first, the category
  // last.
  for (const keyword of pool.searchable([...coreKeywords, ...sellerTags, categoryWord(product)])) {
    if (candidates.length >= ENOUGH_CANDIDATES) break
    candidates.push(...pool.take(await naverTagSearcher([keyword])))
  }
  // The last lookup may overshoot: 39 new tags from one word are cut to 30.
  candidates.splice(ENOUGH_CANDIDATES)
  const taken = existingManuTags.map(({ text }) => text)
  const { selectedTags } = await selectNaverTags(
    llmCaller,
    product,
    candidates,
    systemPromptOverride,
    taken,
  ).catch(() => ({ selectedTags: [] }))
  return { selectedTags, candidates }
}
