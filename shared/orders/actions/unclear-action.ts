import { needsMarketApproval } from './cancellation'
import type { OrderLine } from '../order-line'

/** What is done with an order on its marketplace. */
export type MarketOrderAction = 'confirm' | 'dispatch' | 'cancel'

export const marketOrderActions = {
  confirm: '발주확인',
  dispatch: '송장 등록',
  cancel: '취소 승인',
} as const satisfies Record<MarketOrderAction, string>

export const isMarketOrderAction = (value: unknown): value is MarketOrderAction =>
  typeof value === 'string' && Object.hasOwn(marketOrderActions, value)

/** An action that was sent to the marketplace, and of which nobody has seen whether it arrived. */
export interface UnclearAction {
  action: MarketOrderAction
  at: number
}

/** Whether the line, as it was read, still waits for the action. Otherwise it is clear what became of it. */
export function stillWaitsFor(action: MarketOrderAction, line: OrderLine): boolean {
  if (action === 'cancel') return needsMarketApproval(line)
  return line.productOrderStatus === 'PAYED' && (action === 'dispatch' || !line.placingOrderAt)
}
