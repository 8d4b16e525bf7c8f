import { recordOf } from '../../../shared/base/checks'
import { sellerCode } from '../../../shared/products/seller-code'
import { isListed } from '../../../shared/st11/products/detail'
import { numbersOf, type RegisteredProducts } from '../../market/products/catalog'
import { requireProductList } from '../../market/products/registration/product-list'
import type { St11Page } from '../center/st11-page'
import {
  countSt11Statuses,
  findSt11ByCodes,
  findSt11ByPrdNos,
  getSt11Detail,
  listsSt11Products,
} from '../products/catalog'
import { St11RequestError } from '../session-response'

/** Call it before a run. During the first one of a new store the office may count products that it doesn't list yet. */
export const requireSt11List = (page: Pick<St11Page, 'call'>): Promise<void> =>
  requireProductList({
    showsSome: () => listsSt11Products(page),
    shouldShowSome: async () => (await countSt11Statuses(page)).total > 0,
  })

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
  // A search may come empty without a fault in sight.
  for (const [productNo, itemKey] of known) {
    if (!found.has(itemKey) && (await isStanding(page, productNo))) found.add(itemKey)
  }
  return found
}

async function isStanding(page: Pick<St11Page, 'call'>, productNo: string): Promise<boolean> {
  try {
    const { selling } = await getSt11Detail(page, productNo)
    return isListed(recordOf(selling).statusCode)
  } catch (error) {
    if (error instanceof St11RequestError && error.status === 404) return false
    throw error
  }
}
