/*
 * Shows the model the distinct texts of the candidates and turns the texts it names back into
 * tags. One chosen text brings all its codes, since the answer is resolved through the groups. An
 * error of the model is passed on to the caller.
 */
import type { NaverTag } from '../../prepared-product'
import { SYSTEM_NAVER_TAG_SELECT } from '../prompts'
import type { LlmCaller, PrepareInput } from '../types'
import { answeredTags, groupTags, shownTexts, squeezed } from './naver-tag-groups'
import { productLines } from './words-content'

/** Chooses as many fitting tags as possible. */
export async function selectNaverTags(
  llmCaller: LlmCaller,
  product: PrepareInput,
  candidates: readonly NaverTag[],
  systemPromptOverride = SYSTEM_NAVER_TAG_SELECT,
  existingManuTagTexts: readonly string[] = [],
): Promise<{ selectedTags: NaverTag[] }> {
  const groups = groupTags(candidates)
  const taken = new Set(existingManuTagTexts.map(squeezed))
  // Group keys have no blanks, so the taken texts are squeezed too: 보온 병 keeps out 보온병.
  const offered = shownTexts([...groups].flatMap(([text, tags]) => (taken.has(text) ? [] : [tags])))
  if (offered.length === 0) return { selectedTags: [] }
  const answer = await llmCaller({
    systemPrompt: systemPromptOverride,
    userContent: `${productLines(product, { tags: product.tags ?? [] })}\n- 태그 후보 목록: ${JSON.stringify(offered)}`,
  })
  return { selectedTags: answeredTags(answer.selectedTags, groups) }
}
