import { outside } from '../../../shared/base/outside-text'
import type { LocalNotice } from '../../../shared/notices/notice-record'
import type { Clock } from '../../base/clock'
import type { ComparedCatalog } from './product-catalog'

interface DoubledProductsDeps {
  clock: Pick<Clock, 'now'>
  notice: (notices: LocalNotice[]) => void
}

/**
 * Tells the seller of products with the same code. Somebody may have copied one in the center, to sell two pieces at once,
 * or two computers have registered it while a list left it out. Nobody can tell these apart, and all follow the supplier.
 */
export const tellDoubled =
  ({ clock, notice }: DoubledProductsDeps) =>
  ({ storeId, doubled: [first, ...others] }: ComparedCatalog) => {
    if (first === undefined) return
    const createdAt = clock.now()
    const more = others.length > 0 ? ` 외 ${others.length}개` : ''
    notice([
      {
        notificationId: `doubled-products:${storeId}:${createdAt}`,
        createdAt,
        handler: 'human',
        type: 'doubled-products',
        title: '관리코드가 같은 상품이 또 있습니다',
        body: `${outside(first)}${more} — 모두 오너클랜 가격과 재고에 맞추고, 한 개가 팔리면 오너클랜에서도 한 개를 발주합니다. 두 번 등록된 상품은 하나를 삭제하고, 묶음처럼 다르게 판매하는 상품은 관리코드를 바꾸세요.`,
        storeId,
      },
    ])
  }
