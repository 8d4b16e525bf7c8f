import { removeOverlapWords } from '../helpers'
import { SYSTEM_MODIFIERS } from '../prompts'
import {
  type AccumulatedWords,
  type LlmCaller,
  type PrepareInput,
  type StepOptions,
  stringArray,
} from '../types'
import { productLines } from './words-content'

/** Finds words that say of what kind the product is, for whom, or where it is used. */
export async function extractModifiers(
  llmCaller: LlmCaller,
  product: PrepareInput,
  { specs, core, keywords }: AccumulatedWords,
  options: StepOptions = {},
): Promise<{ modifiers: string[] }> {
  const answer = await llmCaller({
    systemPrompt: options.systemPromptOverride ?? SYSTEM_MODIFIERS,
    userContent: productLines(product, { tags: product.tags ?? [], specs, core, keywords }),
  })
  const used = [...specs, ...core, ...keywords]
  // "스탠드형" says nothing new beside "스탠드". Words of one letter begin too many others.
  const stems = used
    .join(' ')
    .toLowerCase()
    .split(/\s+/)
    .filter((word) => word.length >= 2)
  const modifiers = removeOverlapWords(stringArray(answer.modifiers), used, 'phrase').filter((modifier) => {
    const word = modifier.trim().toLowerCase()
    return word !== '' && !stems.some((stem) => word.startsWith(stem))
  })
  return { modifiers }
}
