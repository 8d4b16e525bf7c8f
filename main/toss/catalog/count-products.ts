import { recordOf } from '../../../shared/base/checks'
import type { TossPage } from '../center/toss-page'

/** The states by which the center's product list can be filtered. A product with options counts in each of theirs. */
export type TossItemStatus =
  'SELLING' | 'SOLD_OUT' | 'WAITING_FOR_SALE' | 'INSPECTING' | 'REJECTED' | 'PENALTY' | 'REVISION_REQUIRED'

/** How many products the store has, in this state or at all. */
export async function countTossProducts(
  page: Pick<TossPage, 'call'>,
  itemStatus?: TossItemStatus,
): Promise<number> {
  const query = new URLSearchParams({ size: '10', ...(itemStatus && { itemStatuses: itemStatus }) })
  const list = recordOf(await page.call(`/v2/shopping-internal/product-items/grouped-by-products?${query}`))
  const { totalCount } = recordOf(list.paging)
  if (!Number.isSafeInteger(totalCount) || Number(totalCount) < 0) {
    throw new TypeError('토스 상품 수를 확인하지 못했습니다.')
  }
  return Number(totalCount)
}
