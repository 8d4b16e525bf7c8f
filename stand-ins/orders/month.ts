import { DAY } from '../../shared/base/time'
import type { Dice } from '../dice'
import { type ClaimStatus, type Order, type OrderStatus, dispatch, pay } from './order'

/** A state in which `share` percent of the orders are. These orders are `days` old. */
interface Stage {
  share: number
  days: readonly [youngest: number, oldest: number]
  status: OrderStatus
  placed?: boolean
  claim?: ClaimStatus
}

const stages: readonly Stage[] = [
  { share: 1.5, days: [0, 0.6], status: 'PAYMENT_WAITING' },
  { share: 5, days: [0, 1], status: 'PAYED' },
  { share: 6, days: [0.4, 2.5], status: 'PAYED', placed: true },
  { share: 1, days: [3.3, 4.8], status: 'PAYED', placed: true },
  { share: 8, days: [1.5, 4], status: 'DELIVERING' },
  { share: 13, days: [3.5, 9], status: 'DELIVERED' },
  { share: 54, days: [8, 29.5], status: 'PURCHASE_DECIDED' },
  { share: 0.5, days: [3, 20], status: 'CANCELED_BY_NOPAYMENT' },
  { share: 1, days: [0.1, 1.5], status: 'PAYED', claim: 'CANCEL_REQUEST' },
  { share: 0.5, days: [0.5, 2], status: 'PAYED', placed: true, claim: 'CANCEL_REQUEST' },
  { share: 0.4, days: [1, 2], status: 'PAYED', claim: 'CANCELING' },
  { share: 0.4, days: [1, 2.5], status: 'PAYED', placed: true, claim: 'CANCEL_REJECT' },
  { share: 3, days: [2, 28], status: 'CANCELED', claim: 'CANCEL_DONE' },
  { share: 0.8, days: [4, 8], status: 'DELIVERED', claim: 'RETURN_REQUEST' },
  { share: 0.5, days: [6, 10], status: 'DELIVERED', claim: 'COLLECTING' },
  { share: 0.4, days: [8, 12], status: 'DELIVERED', claim: 'COLLECT_DONE' },
  { share: 0.3, days: [8, 14], status: 'DELIVERED', claim: 'RETURN_REJECT' },
  { share: 1.6, days: [12, 28], status: 'RETURNED', claim: 'RETURN_DONE' },
  { share: 0.6, days: [4, 8], status: 'DELIVERED', claim: 'EXCHANGE_REQUEST' },
  { share: 0.3, days: [8, 14], status: 'DELIVERED', claim: 'EXCHANGE_REJECT' },
  { share: 1.2, days: [12, 28], status: 'EXCHANGED', claim: 'EXCHANGE_DONE' },
]

const couriers = ['CJGLS', 'CJGLS', 'CJGLS', 'HYUNDAI', 'HANJIN', 'KGB', 'EPOST']
const unpaid: readonly OrderStatus[] = ['PAYMENT_WAITING', 'CANCELED_BY_NOPAYMENT']
const sent: readonly OrderStatus[] = ['DELIVERING', 'DELIVERED', 'PURCHASE_DECIDED', 'RETURNED', 'EXCHANGED']

/** Brings a new order into this state, with times that match. */
function bringTo(order: Order, { status, placed, claim }: Stage, now: number, dice: Dice) {
  const { orderedAt } = order.purchase
  if (!unpaid.includes(status)) pay(order, Math.min(now, orderedAt + dice.whole(20, 900) * 1000))
  if (placed || sent.includes(status)) {
    order.placedAt = Math.min(now, orderedAt + dice.whole(0.05 * DAY, 0.4 * DAY))
  }
  if (sent.includes(status)) {
    const at = Math.min(now, orderedAt + dice.whole(0.5 * DAY, 1.5 * DAY))
    dispatch(order, dice.pick(couriers), String(dice.whole(600_000_000_000, 699_999_999_999)), at)
    if (status !== 'DELIVERING') order.deliveredAt = Math.min(now, at + dice.whole(0.8 * DAY, 2 * DAY))
  }
  order.status = status
  if (claim !== undefined) {
    order.claim = claim
    order.claimedAt = Math.min(now, (order.deliveredAt ?? orderedAt) + dice.whole(0.02 * DAY, 0.1 * DAY))
  }
}

/** Creates the orders of an ordinary month: every state and claim occurs, and most orders are complete. */
export function fillMonth(
  count: number,
  now: number,
  dice: Dice,
  order: (orderedAt: number, together: boolean) => Order,
) {
  for (const stage of stages) {
    const [youngest, oldest] = stage.days
    const orders = Math.max(1, Math.round((count * stage.share) / 100))
    for (let index = 0; index < orders; index += 1) {
      // Some buyers order several products at once.
      const together = index > 0 && dice.roll() < 0.15
      bringTo(order(now - dice.whole(youngest * DAY, oldest * DAY), together), stage, now, dice)
    }
  }
}
