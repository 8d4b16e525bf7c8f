import type { SoldOutOption } from '../../products/center/center-product'
import { sellerCode, withoutPrefix } from '../../products/seller-code'
import type { TossDetailItem } from './product'

interface ZeroedItems {
  /** All items, in their order. */
  items: TossDetailItem[]
  /** The ids of those that were meant, whatever stock they had. */
  zeroed: string[]
  /** They are no items of the product. */
  unmatched: SoldOutOption[]
  changed: boolean
}

/** Takes items off sale: those of these options, or all without a list. */
export function zeroTossItems(
  items: readonly TossDetailItem[],
  soldOut?: readonly SoldOutOption[],
): ZeroedItems {
  const isOf = ({ key }: SoldOutOption, { itemManagementCode }: TossDetailItem) =>
    Boolean(key) && itemManagementCode === sellerCode(withoutPrefix(key ?? ''))
  const isMeant = (item: TossDetailItem) => soldOut?.some((option) => isOf(option, item)) ?? true
  const meant = items.filter(isMeant)
  return {
    items: items.map((item) => (isMeant(item) ? { ...item, quantity: 0, isSoldOut: true } : item)),
    zeroed: meant.map(({ productItemId }) => productItemId),
    unmatched: (soldOut ?? []).filter((option) => !items.some((item) => isOf(option, item))),
    changed: meant.some(({ quantity, isSoldOut }) => quantity !== 0 || !isSoldOut),
  }
}
