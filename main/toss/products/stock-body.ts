import type { TossCreateItem } from '../../../shared/toss/options/option-template'
import type { TossDetailItem, TossProductDetail } from '../../../shared/toss/products/product'
import { productUpdateBody, type TossUpdateBody } from './update-body'

interface Change {
  /** The product's own items, in their order; empty when new ones take their place. */
  items: readonly TossDetailItem[]
  newItems?: readonly TossCreateItem[]
  /** The new ones are. */
  areHidden?: boolean
}

/** A whole product with other stocks, prices or items. */
export function stockBody(
  detail: TossProductDetail,
  { items, newItems = [], areHidden = false }: Change,
): TossUpdateBody {
  const body = productUpdateBody(detail)
  const own = body.items.flatMap((item, index) => {
    const changed = items[index]
    if (changed === undefined) return []
    const { quantity, isSoldOut, originPrice, regularSalePrice } = changed
    return [{ ...item, quantity, isSoldOut, originPrice, regularSalePrice }]
  })
  return { ...body, items: [...own, ...newItems.map((item) => ({ ...item, isHide: areHidden }))] }
}
