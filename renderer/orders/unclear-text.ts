import type { OrderLine } from '../../shared/orders/order-line'
import { type MarketOrderAction, marketOrderActions } from '../../shared/orders/actions/unclear-action'

/** Says that nobody knows whether this action has arrived, and where to look. Empty when none of the lines is so. */
export const unclearText = (lines: readonly OrderLine[], action: MarketOrderAction): string =>
  lines.some(({ unclearAction }) => unclearAction?.action === action)
    ? `${marketOrderActions[action]}을 보냈지만 결과를 확인하지 못했습니다. 센터에서 처리 상태를 확인하세요.`
    : ''
