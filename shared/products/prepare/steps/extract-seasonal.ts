/*
 * Decides when a product is wanted, without the model if its category is listed as year-round and
 * none of its words is seasonal. Otherwise the model's answer is checked field by field, and one
 * without a usable type or peak counts as year-round. Core and keywords must be known before, and
 * a failed call rejects to the caller.
 */
import { isIntegerBetween, textFrom } from '../../../base/checks'
import type { SeasonalData } from '../../prepared-product'
import { numberFrom } from '../number-text'
import { SYSTEM_SEASONAL } from '../prompts'
import { CONFIDENT_YEAR_ROUND_CATEGORIES, SEASONAL_KEYWORD_RE } from '../seasonal-category-model'
import type { AccumulatedWords, LlmCaller, PrepareInput } from '../types'

const yearRound = (reason: string) => ({
  seasonal: {
    type: 'year-round' as const,
    peakMonths: [],
    activeMonths: computeActiveMonths([]),
    relevance: 0,
    reason,
  },
})

/** Finds out in which months a product is wanted. `reason` is for people. */
export async function extractSeasonal(
  llmCaller: LlmCaller,
  product: PrepareInput,
  { core, keywords }: Pick<AccumulatedWords, 'core' | 'keywords'>,
): Promise<{ seasonal: SeasonalData & { reason: string } }> {
  const { title, category, tags = [] } = product
  if (category?.id !== undefined && CONFIDENT_YEAR_ROUND_CATEGORIES.has(category.id)) {
    const words = [title, ...core, ...keywords, ...tags].join(' ')
    // The pattern has no `g` flag, so `test` keeps no position between calls; with one, results
    // would depend on the call before.
    if (!SEASONAL_KEYWORD_RE.test(words)) return yearRound('카테고리 게이트 year-round 자동판정 (LLM 미사용)')
  }
  const lines = [
    ['카테고리', category?.fullName],
    ['핵심어', core.join(', ')],
    ['키워드', keywords.join(', ')],
    ['태그', tags.join(', ')],
  ].flatMap(([name, text]) => (text ? [`${name}: ${text}`] : []))
  const answer = await llmCaller({
    systemPrompt: SYSTEM_SEASONAL,
    userContent: [`상품명: ${title}`, ...lines].join('\n'),
  })
  const { type } = answer
  const reason = textFrom(answer.reason) ?? ''
  // Months may come as texts, so '7' counts as 7. Order and duplicates stay as answered.
  const peakMonths = (Array.isArray(answer.peakMonths) ? answer.peakMonths : [])
    .map(numberFrom)
    .filter((month) => isIntegerBetween(month, 1, 12))
  if ((type !== 'seasonal' && type !== 'event') || peakMonths.length === 0) return yearRound(reason)
  // `|| 0` has to come first, because NaN would pass through both `Math.max` and `Math.min`.
  const relevance = Math.min(1, Math.max(0, numberFrom(answer.relevance) || 0))
  return {
    seasonal: { type, peakMonths, activeMonths: computeActiveMonths(peakMonths), relevance, reason },
  }
}

/** From two months before each peak to one after it. Without a peak, the whole year. */
export function computeActiveMonths(peakMonths: readonly number[]): number[] {
  const year = Array.from({ length: 12 }, (_, index) => index + 1)
  if (peakMonths.length === 0) return year
  // Adding 14 moves two months before the peak to 0 and one month after it to 3, and keeps the sum
  // positive. For peak 1, November gives 24 % 12 = 0, February 15 % 12 = 3, and March 4, which is
  // out.
  return year.filter((month) => peakMonths.some((peak) => (month - peak + 14) % 12 <= 3))
}
