import { withParticle } from '../../../shared/base/particles'
import { type MarketArea, marketplacesByArea } from '../../../shared/market/marketplace'
import { messageOf } from '../../base/errors'
import { LoggedOutError, MarketBlockError, MarketCooldownError } from '../traffic/market-cooldown'
import { MarketRequestError } from './center-answer'

/** A status or the name of a request, with no word of the center behind it. */
const FOR_THE_LOG = /^(?:\S+ ){0,3}HTTP \d{3}\b[^·]*$|GraphQL/

export const centerSilent = (market?: MarketArea): string => {
  const center = market === undefined ? '판매자센터' : marketplacesByArea[market].center
  return `${withParticle(center, '이/가')} 응답하지 않습니다. 잠시 후 다시 시도하세요.`
}

/** What the seller reads of a failure. Codes say nothing to them, and belong into the log. */
export function shownFailure(error: unknown, otherwise?: string): string {
  const message = messageOf(error, otherwise)
  if (!(error instanceof MarketRequestError) || !FOR_THE_LOG.test(message)) return message
  const { market, cls } = error
  return cls === 'auth' && market !== undefined ? new LoggedOutError(market).message : centerSilent(market)
}

/**
 * The same for work of the seller that has to be asked for again. A block says when the marketplace is asked again, which
 * would sound as if this were done by then.
 */
export function undoneFailure(error: unknown, what: '주문' | '상품', otherwise?: string): string {
  const reason = shownFailure(error, otherwise)
  const left = `처리하지 않은 ${withParticle(what, '은/는')} 잠시 후 다시 시도하세요.`
  const isBlock = error instanceof MarketBlockError || error instanceof MarketCooldownError
  return isBlock ? `${reason} ${left}` : reason
}
