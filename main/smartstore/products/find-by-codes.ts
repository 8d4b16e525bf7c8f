import type { ListedProduct } from '../../../in-page/center-products'
import { sellerCode } from '../../../shared/products/seller-code'
import type { CenterPage } from '../center/center-page'
import { forms } from './product-forms'

/** How many codes the center looks for at once. */
const CHUNK = 100

/**
 * Finds the products of this store by the supplier's codes. The center itself finds more: longer codes, products of the
 * seller's other stores, and deleted ones.
 */
export async function findByCodes(
  page: Pick<CenterPage, 'centerCall'>,
  accountId: string,
  itemKeys: readonly string[],
): Promise<ListedProduct[]> {
  const rows: ListedProduct[] = []
  for (let first = 0; first < itemKeys.length; first += CHUNK) {
    const codes = new Set(itemKeys.slice(first, first + CHUNK).map(sellerCode))
    const found = await page.centerCall(forms.call('findByCodes', [...codes]))
    const isMeant = (row: ListedProduct) =>
      row.accountId === accountId && row.status !== 'DELETE' && codes.has(row.sellerManagementCode ?? '')
    rows.push(...found.filter(isMeant))
  }
  return rows
}
