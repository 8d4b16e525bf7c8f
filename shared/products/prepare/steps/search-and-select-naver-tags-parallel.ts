/*
 * Turns the category and the seller's words into tags through batched lookups, followed by a
 * choice that the language model makes. One TagPool serves the whole run: it keeps out tags the
 * product has already and hands out each code once, across both searches. When the first choice is
 * too small, the model proposes further words, and it chooses again from old and new candidates
 * together. A failed lookup or model call only shrinks the result, while an outage of the center
 * is thrown to the caller.
 */
import type { NaverTag } from '../../prepared-product'
import { isCenterOutage } from '../outage'
import { SYSTEM_NAVER_TAG_CURATE, SYSTEM_NAVER_TAG_SCENARIOS } from '../prompts'
import type { LlmCaller, PrepareInput } from '../types'
import { answeredTags, categoryWord, groupTags, shownTexts, squeezed, TagPool } from './naver-tag-groups'
import { categoryText } from './words-content'

/** `cached`: the marketplace was not asked for it. */
export type FoundTag = NaverTag & { cached?: boolean }
/**
 * Null and undefined count as an empty answer.
 */
type TagLookup = (keyword: string) => Promise<readonly FoundTag[] | null | undefined>

interface NaverTagOptions {
  sleep: (ms: number) => Promise<void>
  /** Lookups that run at once. */
  parallelConcurrency?: number
  /** The pause between two such batches. */
  batchDelayMs?: number
  /** With fewer tags the model is asked for further words to look up. */
  targetMin?: number
  /**
   * Upper bound of the result. It counts codes, so several codes of one text each use up a place.
   */
  targetMax?: number
  /**
   * Blank tags are dropped before counting, and the category word comes on top: the standard 8
   * gives at most 9 words, that is batches of 5 and 4.
   */
  phase1SellerTagsLimit?: number
  curateSystemPromptOverride?: string
  scenariosSystemPromptOverride?: string
}

const standard = {
  parallelConcurrency: 5,
  batchDelayMs: 1000,
  targetMin: 5,
  targetMax: 10,
  phase1SellerTagsLimit: 8,
  curateSystemPromptOverride: SYSTEM_NAVER_TAG_CURATE,
  scenariosSystemPromptOverride: SYSTEM_NAVER_TAG_SCENARIOS,
}

/**
 * Finds the tags under which shoppers see the product: looks up its category and the seller's words, lets the model
 * choose, and searches once more with other words when little is found.
 */
export async function searchAndSelectNaverTagsParallel(
  llmCaller: LlmCaller,
  naverTagFetch: TagLookup,
  product: PrepareInput,
  existingManuTags: readonly NaverTag[],
  options: NaverTagOptions,
): Promise<{ selectedTags: NaverTag[]; candidates: NaverTag[]; fallbackTriggered: boolean }> {
  const chosen = { ...standard, ...options }
  const pool = new TagPool(existingManuTags)
  const sellerTags = (product.tags ?? []).filter((tag) => squeezed(tag) !== '')
  const words = pool.searchable([categoryWord(product), ...sellerTags.slice(0, chosen.phase1SellerTagsLimit)])
  if (words.length === 0) return { selectedTags: [], candidates: [], fallbackTriggered: false }

  const search = (keywords: readonly string[]) => lookUp(keywords, naverTagFetch, pool, chosen)
  const choose = (tags: readonly NaverTag[]) =>
    curate(llmCaller, product, tags, chosen.curateSystemPromptOverride)

  let candidates = await search(words)
  let selected = (await choose(candidates)) ?? []
  const fallbackTriggered = selected.length < chosen.targetMin
  if (fallbackTriggered) {
    const proposed = await proposeWords(llmCaller, product, words, chosen.scenariosSystemPromptOverride)
    // The pool does not remember searched words, so they are removed here. Both sides are without
    // blanks, so a proposed "캠핑 의자" equals the searched "캠핑의자".
    const further = pool.searchable(proposed).filter((word) => !words.includes(word))
    if (further.length > 0) {
      candidates = [...candidates, ...(await search(further))]
      // The second choice replaces the first, even if it is smaller or empty. Only undefined, from
      // a failed call, keeps the first.
      selected = (await choose(candidates)) ?? selected
    }
  }
  return { selectedTags: selected.slice(0, chosen.targetMax), candidates, fallbackTriggered }
}

/** A word whose lookup fails is left out, unless the center itself is out of reach. */
async function lookUp(
  keywords: readonly string[],
  fetch: TagLookup,
  pool: TagPool,
  { parallelConcurrency, batchDelayMs, sleep }: typeof standard & Pick<NaverTagOptions, 'sleep'>,
): Promise<NaverTag[]> {
  const found: NaverTag[] = []
  let asked = false
  for (let start = 0; start < keywords.length; start += parallelConcurrency) {
    // The marketplace is asked little by little.
    if (asked) await sleep(batchDelayMs)
    const batch = keywords.slice(start, start + parallelConcurrency)
    // The async wrapper turns an exception thrown at once into a rejected outcome too. Outcomes
    // keep the order of the keywords, so the order of the candidates does not depend on which
    // lookup ends first.
    const outcomes = await Promise.allSettled(batch.map(async (keyword) => fetch(keyword)))
    asked = false
    for (const outcome of outcomes) {
      // Thrown only after the whole batch has settled; later batches are not started, and tags
      // found so far are lost.
      if (outcome.status === 'rejected' && isCenterOutage(outcome.reason)) throw outcome.reason
      const tags = (outcome.status === 'fulfilled' && outcome.value) || []
      // An empty or failed lookup has no tag marked as cached and therefore counts as asked. Only
      // a batch answered wholly from the cache lets the next one start without a pause.
      if (tags.length === 0 || tags.some(({ cached }) => cached !== true)) asked = true
      found.push(...pool.take(tags))
    }
  }
  return found
}

/** Undefined when the model fails. */
async function curate(
  llmCaller: LlmCaller,
  product: PrepareInput,
  tags: readonly NaverTag[],
  systemPrompt: string,
): Promise<NaverTag[] | undefined> {
  // Nothing to choose from is treated like a failure, and saves a request.
  if (tags.length === 0) return undefined
  const groups = groupTags(tags)
  const shown = shownTexts(groups.values())
  const information = { title: product.title, category: categoryText(product), tags: product.tags ?? [] }
  try {
    const { selectedTags } = await llmCaller({
      systemPrompt,
      userContent: [
        `- 상품ID: ${product.productId}`,
        `- 상품 정보: ${JSON.stringify(information)}`,
        `- 태그 후보 목록 (${shown.length}개): ${JSON.stringify(shown)}`,
      ].join('\n'),
    })
    // An answer that names one text twice yields the same tag objects twice, which the Set removes
    // by identity.
    return [...new Set(answeredTags(selectedTags, groups))]
  } catch {
    return undefined
  }
}

async function proposeWords(
  llmCaller: LlmCaller,
  product: PrepareInput,
  alreadySearched: readonly string[],
  systemPrompt: string,
): Promise<string[]> {
  const information = {
    title: product.title,
    category: categoryText(product),
    sellerTags: product.tags ?? [],
    alreadySearched,
  }
  try {
    const { scenarios } = await llmCaller({
      systemPrompt,
      userContent: `- 상품 정보: ${JSON.stringify(information)}`,
    })
    return (Array.isArray(scenarios) ? scenarios : []).filter(
      (word): word is string => typeof word === 'string',
    )
  } catch {
    // Without proposals the second search is skipped and the first choice stands.
    return []
  }
}
