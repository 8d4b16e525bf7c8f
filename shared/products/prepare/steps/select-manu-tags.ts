import { SYSTEM_MANU_TAG_SELECT } from '../prompts'
import { type LlmCaller, type PrepareInput, stringArray } from '../types'
import { productLines } from './words-content'

/** One search finds several hundred tags, the fitting ones first. More would only make the request expensive. */
const MAX_MANU_TAG_CANDIDATES = 130

/** Chooses tags that fit the product. */
export async function selectManuTags(
  llmCaller: LlmCaller,
  product: PrepareInput,
  candidates: readonly string[],
  systemPromptOverride = SYSTEM_MANU_TAG_SELECT,
  maxCandidates = MAX_MANU_TAG_CANDIDATES,
): Promise<{ selectedTags: string[] }> {
  if (candidates.length === 0) return { selectedTags: [] }
  const offered = candidates.slice(0, maxCandidates)
  const answer = await llmCaller({
    systemPrompt: systemPromptOverride,
    userContent: `${productLines(product, {})}\n- 태그 후보 목록: ${JSON.stringify(offered)}`,
  })
  return { selectedTags: stringArray(answer.selectedTags).filter((tag) => offered.includes(tag)) }
}
