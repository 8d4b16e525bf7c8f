import { marginFloorSetting } from '../../shared/mcp/store-views'
import type { PlannedPrice } from '../../shared/products/center/center-price'
import type { PreparedProduct } from '../../shared/products/prepared-product'
import { estimateMargin, type MarginEstimate, ocCost } from '../../shared/products/product-margin'
import type { McpDataSource, ProductStore } from './data-source'

/** The backend gives no more at once. */
const MOST_CODES = 100

interface Margin extends MarginEstimate {
  minMarginRate: number
  belowMinMargin: boolean
}

/** Prices below this margin are refused, and automatic orders held back. */
export const floorOf = ({ settings, storeMeta }: McpDataSource, storeId: string): number =>
  marginFloorSetting(storeId, settings(), storeMeta(storeId)).minMarginRate

/** The supplier's products by their codes. Those that the backend does not know are missing. */
export async function productsByCode(
  { ocProducts }: McpDataSource,
  codes: readonly string[],
): Promise<Map<string, PreparedProduct>> {
  const wanted = [...new Set(codes)]
  const products = new Map<string, PreparedProduct>()
  for (let start = 0; start < wanted.length; start += MOST_CODES) {
    const found = await ocProducts(wanted.slice(start, start + MOST_CODES))
    for (const product of found) products.set(product.productId, product)
  }
  return products
}

/** What is left of a price. Undefined when nobody knows what the product or its option costs. */
export function marginAt(
  { marketplace }: ProductStore,
  product: PreparedProduct | undefined,
  optionCode: string | undefined,
  price: number,
  floor: number,
): Margin | undefined {
  const cost = product && ocCost(product, optionCode)
  if (cost === undefined) return undefined
  const estimate = estimateMargin(marketplace, price, cost)
  return { ...estimate, minMarginRate: floor, belowMinMargin: estimate.marginRate < floor }
}

/** The margins of a plan, for each of its lines. */
export function plannedMargins(
  store: ProductStore,
  product: PreparedProduct | undefined,
  planned: readonly PlannedPrice[],
  floor: number,
): (Margin | undefined)[] {
  // One of several options that belongs to none of the supplier's may be any of them, also the dearest.
  const needsCode = planned.length > 1 && (product?.options.length ?? 0) > 0
  return planned.map(({ optionCode, to }) =>
    needsCode && !optionCode ? undefined : marginAt(store, product, optionCode, to, floor),
  )
}

/** Returns why these prices must not be set. */
export function refusalOf(
  planned: readonly PlannedPrice[],
  margins: readonly (Margin | undefined)[],
  floor: number,
): string | undefined {
  for (const [index, { optionCode, from, to }] of planned.entries()) {
    if (from === to) continue
    const label = optionCode || '대표'
    const margin = margins[index]
    if (margin === undefined) {
      return `오너클랜 원가를 찾지 못해(${label}) 최소 마진율 ${floor}% 를 확인할 수 없습니다`
    }
    if (margin.belowMinMargin) {
      return `${label} 추정 마진율 ${margin.marginRate}% 가 최소 마진율 ${floor}% 보다 낮습니다`
    }
  }
  return undefined
}
