import { marketShipped, refundedPurchases } from '../../../shared/automation/auto-cancel'
import type { AutoCancelMark, AutoCancelState } from '../../../shared/automation/marks'
import {
  isCancelClaim,
  isPartlyCancelled,
  marketCancelSettled,
} from '../../../shared/orders/actions/cancellation'
import type { OrderLine } from '../../../shared/orders/order-line'
import type { OwnerclanLink } from '../../../shared/ownerclan/match-record'
import { liveLinks } from '../../../shared/ownerclan/purchases'
import type { AutoCancelEntry } from './auto-cancel-journal'

/** The buyer wants the goods after all, and gets them. */
export const goesOn = (line: OrderLine): boolean => {
  const isOnOrder = ({ ocStatus }: OwnerclanLink) => ocStatus !== 'cancelRequested'
  const { state, links } = line.ownerclan ?? {}
  const isBought = state === 'ordered' && liveLinks(links).some(isOnOrder)
  return !isCancelClaim(line) && (marketShipped(line) || isBought)
}

/** The states in which the seller has to do the rest. */
const forSeller: readonly AutoCancelState[] = ['shipped', 'manual', 'failed']

/** The buyer has the money back, and what was bought has left or is cancelled. */
const isSettled = (line: OrderLine): boolean =>
  marketCancelSettled(line) &&
  !isPartlyCancelled(line) &&
  ['ordered', 'cancelled'].includes(line.ownerclan?.state ?? '') &&
  refundedPurchases(line).length === 0

/** What the board shows on a line of what has become of its order. */
export function markOf(row: AutoCancelEntry, line: OrderLine): AutoCancelMark | undefined {
  if (!row.productOrderNos.includes(line.productOrderNo) || goesOn(line)) return undefined
  const { state, at, reason } = row
  // Whoever has approved it since knows of that.
  if (row.isAsked && forSeller.includes(state) && isSettled(line)) return undefined
  // It still waits for the seller, while another one was cancelled.
  if (row.over?.includes(line.productOrderNo) && !marketCancelSettled(line)) return { state: 'manual', at }
  // Its buyer wants it after all, and the purchase was cancelled with that of another one.
  if (state === 'done' && !isCancelClaim(line)) return { state: 'withdrawn', at }
  return { state, at, ...(reason !== undefined && { reason }) }
}
