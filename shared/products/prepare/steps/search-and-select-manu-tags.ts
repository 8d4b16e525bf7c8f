import type { NaverTag } from '../../prepared-product'
import type { LlmCaller, PrepareInput } from '../types'
import { selectManuTags } from './select-manu-tags'

/** What the index of manufacturers' tags answers: tags joined by commas. */
interface ManuTagHit {
  result?: string
}

/** Finds tags that manufacturers use for such products. `manuTagValidator` returns those that the marketplace knows. */
export async function searchAndSelectManuTags(
  llmCaller: LlmCaller,
  manuTagSearcher: (query: string) => Promise<readonly ManuTagHit[]>,
  manuTagValidator: (tags: readonly string[]) => Promise<NaverTag[]>,
  product: PrepareInput,
  generalizedKeywords: readonly string[],
  systemPromptOverride?: string,
): Promise<{ selectedTags: NaverTag[]; candidates: string[] }> {
  const hits = await manuTagSearcher(generalizedKeywords[0] ?? product.title)
  const tags = hits.flatMap(({ result = '' }) => result.split(',')).map((tag) => tag.trim())
  const candidates = [...new Set(tags.filter(Boolean))]
  const { selectedTags } = await selectManuTags(llmCaller, product, candidates, systemPromptOverride)
  return { selectedTags: selectedTags.length > 0 ? await manuTagValidator(selectedTags) : [], candidates }
}
