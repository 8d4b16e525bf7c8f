import { sellerCode } from '../../../shared/products/seller-code'
import { numbersOf, type RegisteredProducts } from '../../market/products/catalog'
import type { St11Page } from '../center/st11-page'
import { findSt11ByCodes, findSt11ByPrdNos } from '../products/catalog'

/** Returns those of the supplier's codes under which the store has a product, whatever its status. */
export async function registeredCodes(
  page: Pick<St11Page, 'call'>,
  catalog: Pick<RegisteredProducts, 'lookup'>,
  storeId: string,
  itemKeys: readonly string[],
): Promise<ReadonlySet<string>> {
  const byCode = await findSt11ByCodes(page, itemKeys.map(sellerCode))
  const found = new Set(itemKeys.filter((itemKey) => byCode.has(sellerCode(itemKey))))
  const missing = itemKeys.filter((itemKey) => !found.has(itemKey))
  const known = numbersOf(catalog, storeId, missing)
  for (const { prdNo } of await findSt11ByPrdNos(page, [...known.keys()])) {
    found.add(known.get(String(prdNo)) ?? '')
  }
  return found
}
