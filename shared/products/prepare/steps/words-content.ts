import type { PrepareInput } from '../types'

/** The category as the model is shown it. */
export const categoryText = ({ category }: PrepareInput): string => category?.fullName ?? category?.name ?? ''

/** The first lines of most requests. */
export const productLines = (
  product: PrepareInput,
  found: { tags?: readonly string[] } & Record<string, readonly string[]>,
): string => {
  const { productId, title } = product
  const shown = { title, category: categoryText(product), ...found }
  return `- 상품ID: ${productId}\n- 상품정보: ${JSON.stringify(shown)}`
}
