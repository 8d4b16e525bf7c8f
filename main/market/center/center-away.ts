import { type MarketArea, marketplacesByArea } from '../../../shared/market/marketplace'
import { CodedError } from '../../base/errors'

/** The center shows another page than its own or its login, such as that of a maintenance. Nobody was logged out. */
export const centerAway = (market: MarketArea) =>
  new CodedError(
    'CENTER_AWAY',
    `${marketplacesByArea[market].name} 화면이 열리지 않습니다. 점검 중일 수 있으니 잠시 후 다시 시도하세요.`,
    { cls: 'upstream' },
  )
