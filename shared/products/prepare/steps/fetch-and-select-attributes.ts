/*
 * Links the lookup of a category's attributes to the choice of their values. A failed lookup
 * rejects to the caller.
 */
import type { CategoryAttribute, LlmCaller, PrepareInput } from '../types'
import { type SelectedAttribute, selectAttributes } from './select-attributes'

/** Asks the center for the attributes of the product's category, and chooses their values. */
export async function fetchAndSelectAttributes(
  llmCaller: LlmCaller,
  categoryAttributesFetcher: (categoryId: string) => Promise<readonly CategoryAttribute[] | null | undefined>,
  product: PrepareInput,
  appendEtcValues?: boolean,
  systemPromptOverride?: string,
): Promise<{ attributeValues: SelectedAttribute[] }> {
  const categoryId = product.category?.id
  // Without a category id, or with an empty one, neither the fetcher nor the model is called.
  if (!categoryId) return { attributeValues: [] }
  const attributes = await categoryAttributesFetcher(categoryId)
  // `attributes` may be null or undefined here and is passed on unchecked, so `selectAttributes`
  // has to accept that.
  return selectAttributes(llmCaller, product, attributes, appendEtcValues, systemPromptOverride)
}
