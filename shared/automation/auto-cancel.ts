import type { OrderLine } from '../orders/order-line'
import { isShipped, isWithCourier } from '../orders/shipped'
import type { OwnerclanPurchaseState } from '../ownerclan/purchase-record'

/** The goods have left, so the buyer has to send them back. */
export const marketShipped = (line: OrderLine): boolean =>
  Boolean(line.invoiceNo) || isWithCourier(line) || isShipped(line)

/** What can be done about a purchase: cancelled at once, or only asked for while it is being packed. */
export type OcCancelClass = 'unknown' | 'cancelled' | 'shipped' | 'requested' | 'cancellable' | 'requestable'

const classes = new Map<string | null, OcCancelClass>([
  ['cancelled', 'cancelled'],
  ['shipped', 'shipped'],
  ['delivered', 'shipped'],
  ['cancelRequested', 'requested'],
  ['paid', 'cancellable'],
  ['preparing', 'requestable'],
])

export function classifyOcOrder(state: OwnerclanPurchaseState | null): OcCancelClass {
  const found = classes.get(state?.status ?? null) ?? 'unknown'
  return found !== 'cancelled' && state?.trackingNumbers.length ? 'shipped' : found
}
