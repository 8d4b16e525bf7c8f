import type { ProductRow } from '../../../shared/products/center/center-product'
import { productIdFromSellerCode } from '../../../shared/products/seller-code'
import { numbersOf, type RegisteredProducts } from './catalog'
import { productsByNumber } from './deletion'
import type { MarketProducts } from './market-products'

interface FindProductsDeps extends Pick<MarketProducts, 'deletion'> {
  edits: Pick<MarketProducts['edits'], 'findMany'>
  catalog: Pick<RegisteredProducts, 'lookup'>
}

/**
 * Returns the store's products by the supplier's codes. Those that the catalog lists are also looked for by their numbers,
 * because what is not found stays on sale.
 */
export async function findProducts(
  { edits, deletion, catalog }: FindProductsDeps,
  storeId: string,
  itemKeys: readonly string[],
): Promise<ReadonlyMap<string, ProductRow[]>> {
  const found = await edits.findMany(storeId, itemKeys)
  const lacking = itemKeys.filter((itemKey) => !found.has(itemKey))
  const numbers = [...numbersOf(catalog, storeId, lacking).keys()]
  if (numbers.length === 0) return found
  const all = new Map(found)
  for (const row of await productsByNumber(deletion, storeId, numbers)) {
    const itemKey = productIdFromSellerCode(row.sellerManagementCode)
    // Somebody may have given it another code.
    if (itemKey === undefined || !itemKeys.includes(itemKey) || found.has(itemKey)) continue
    all.set(itemKey, [...(all.get(itemKey) ?? []), row])
  }
  return all
}
