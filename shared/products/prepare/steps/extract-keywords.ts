/*
 * Asks the model for search phrases and drops those that only repeat earlier words. The specs and
 * the core must be found first, as they go into both the question and the filter. A failed call
 * rejects to the caller.
 */
import { removeOverlapWords } from '../helpers'
import { SYSTEM_KEYWORDS } from '../prompts'
import {
  type AccumulatedWords,
  type LlmCaller,
  type PrepareInput,
  type StepOptions,
  stringArray,
} from '../types'
import { productLines } from './words-content'

/** Finds phrases that shoppers search for. */
export async function extractKeywords(
  llmCaller: LlmCaller,
  product: PrepareInput,
  { specs, core }: Pick<AccumulatedWords, 'specs' | 'core'>,
  options: StepOptions = {},
): Promise<{ keywords: string[] }> {
  const answer = await llmCaller({
    systemPrompt: options.systemPromptOverride ?? SYSTEM_KEYWORDS,
    userContent: productLines(product, { tags: product.tags ?? [], specs, core }),
  })
  // A phrase with one new word stays whole; the mode `word` would cut the used words out of it.
  return { keywords: removeOverlapWords(stringArray(answer.keywords), [...specs, ...core], 'phrase') }
}
