import { recordOf } from '../../base/checks'
import { round10 } from '../../products/sale-price'
import { moneyOf } from '../values'

/** What every customer gets off the list price. */
export interface SellerDiscount {
  /** `01`: an amount in won. The office also knows `02`, a percentage. */
  discountMethodCode: '01'
  amount: number
  limitDateYn: 'N'
  startDate: null
  endDate: null
}

export function recomputeSt11Discount(sellPrice: number, customerPrice: number): SellerDiscount | null {
  const amount = Math.max(0, sellPrice - customerPrice)
  return amount > 0
    ? { discountMethodCode: '01', amount, limitDateYn: 'N', startDate: null, endDate: null }
    : null
}

/** The office adds dates and other fields to what it was sent. */
export function sameSt11Discount(current: unknown, next: unknown): boolean {
  const [one, other] = [discountIn(current), discountIn(next)]
  return one.amount === other.amount && (one.amount === 0 || one.method === other.method)
}

/** What it takes off this price. */
export function discountOff(sellPrice: number, discount: unknown): number {
  const { method, amount } = discountIn(discount)
  return method === '02' ? round10((sellPrice * amount) / 100) : amount
}

/** A discount as an amount. A percentage counts as none. */
export function wonOff(discount: unknown): number {
  const { method, amount } = discountIn(discount)
  return method === '01' ? amount : 0
}

/** Without an amount there is none. */
function discountIn(discount: unknown): { method: unknown; amount: number } {
  const { discountMethodCode: method, amount } = recordOf(discount)
  return { method, amount: moneyOf(amount) ?? 0 }
}
