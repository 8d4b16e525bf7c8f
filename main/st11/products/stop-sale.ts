import { isListed } from '../../../shared/st11/products/detail'
import type { St11Page } from '../center/st11-page'
import { St11RequestError } from '../session-response'
import { findSt11ByPrdNos, getSt11Detail, stopSt11Products } from './catalog'

type Page = Pick<St11Page, 'call' | 'assertOwnSeller'>

/** Stops the sale of one product. Rejects when it may still be bought. */
export async function stopSale(page: Page, productNo: string) {
  try {
    await stopSt11Products(page, [productNo])
  } catch (error) {
    if (await mayBeOnSale(page, productNo)) throw error
  }
}

/** Also true when nobody knows. */
async function mayBeOnSale(page: Page, productNo: string): Promise<boolean> {
  try {
    const [row] = await findSt11ByPrdNos(page, [productNo])
    if (row !== undefined) return isListed(row.selStatCd)
    // A search may come empty without a fault in sight.
    await getSt11Detail(page, productNo)
    return true
  } catch (error) {
    if (!(error instanceof St11RequestError && error.status === 404)) return true
    // Another seller has no such product.
    return page.assertOwnSeller().then(
      () => false,
      () => true,
    )
  }
}
