import { SYSTEM_GENERALIZE_KEYWORD } from '../prompts'
import type { LlmCaller } from '../types'

/** Reduces a phrase to the name of the item, under which more tags are found. */
export async function generalizeKeyword(
  llmCaller: LlmCaller,
  keyword: string,
  title: string,
): Promise<{ generalizedKeyword: string }> {
  const { generalizedKeyword } = await llmCaller({
    systemPrompt: SYSTEM_GENERALIZE_KEYWORD,
    userContent: `- 검색 키워드: ${keyword}\n- 상품명: ${title}`,
  })
  return { generalizedKeyword: typeof generalizedKeyword === 'string' ? generalizedKeyword : keyword }
}
