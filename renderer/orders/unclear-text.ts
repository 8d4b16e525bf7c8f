import type { OrderLine } from '../../shared/orders/order-line'
import { marketActions, type MarketOrderAction } from '../../shared/orders/actions/market-actions'

/** Korean marks an object by whether its last syllable ends in a consonant. */
const asObject = (name: string) =>
  `${name}${(name.charCodeAt(name.length - 1) - 0xac00) % 28 === 0 ? '를' : '을'}`

/** Says that nobody knows whether this action has arrived, and where to look. Empty when none of the lines is so. */
export const unclearText = (lines: readonly OrderLine[], action: MarketOrderAction): string =>
  lines.some(({ unclearAction }) => unclearAction?.action === action)
    ? `${asObject(marketActions[action].name)} 보냈지만 결과를 확인하지 못했습니다. 센터에서 처리 상태를 확인하세요.`
    : ''
