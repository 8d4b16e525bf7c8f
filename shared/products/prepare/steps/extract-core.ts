import { removeOverlapWords } from '../helpers'
import { SYSTEM_CORE } from '../prompts'
import {
  type AccumulatedWords,
  type LlmCaller,
  type PrepareInput,
  type StepOptions,
  stringArray,
} from '../types'
import { productLines } from './words-content'

/** Finds the phrase that says what the product is. */
export async function extractCore(
  llmCaller: LlmCaller,
  product: PrepareInput,
  { specs }: Pick<AccumulatedWords, 'specs'>,
  options: StepOptions = {},
): Promise<{ core: string[] }> {
  const answer = await llmCaller({
    systemPrompt: options.systemPromptOverride ?? SYSTEM_CORE,
    userContent: productLines(product, { specs }),
  })
  const core = removeOverlapWords(stringArray(answer.core), specs)
  const phrase = core[0]?.trim() ?? ''
  const missing = forcedTokens(product.title).filter(
    (token) => !phrase.toLowerCase().includes(token.toLowerCase()),
  )
  if (missing.length === 0) return { core }
  return { core: [[...missing, phrase].filter(Boolean).join(' ')] }
}

/** What a product fits or is meant for. Without these words a buyer takes a spare part for the device itself. */
function forcedTokens(title: string): string[] {
  const meant = title.split(/[\s,/\-·()[\]]+/).filter((word) => word.length >= 2 && word.endsWith('용'))
  return [...new Set([...(title.includes('호환') ? ['호환'] : []), ...meant])]
}
