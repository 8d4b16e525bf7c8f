import { outside } from '../../shared/base/outside-text'
import { isCancelledOrder, PARTLY_CANCELLED } from '../../shared/orders/order-category'
import type { OrderLine } from '../../shared/orders/order-line'
import { FINAL_STATUS } from '../../shared/orders/step-buttons'

/** A product of an order in one line. */
export function lineText(line: OrderLine): string {
  const { productOrderNo, productName } = line
  return [productOrderNo, outside(productName), goodsText(line)].join(' · ')
}

/** What was bought of a product. */
export const goodsText = (line: OrderLine): string =>
  [outside(line.option || '옵션 없음'), `${line.quantity}개`, ...claimOf(line)].join(' · ')

/** What the buyer cancels or sends back must not be sent with the rest of the order. */
export function claimOf(line: OrderLine): string[] {
  const { section, category, isPartClaim } = line
  if (section === 'claim' || FINAL_STATUS.get(category)?.tone === 'closed') {
    return [isPartClaim ? `일부 ${category}` : category]
  }
  // The buyer waits for the other pieces.
  return isCancelledOrder(line) ? [PARTLY_CANCELLED] : []
}
