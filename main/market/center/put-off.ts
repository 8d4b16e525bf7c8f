import { codeOf } from '../../base/errors'
import { hadNoTurn } from './center-slot-lock'

/**
 * Whether work in a center can only not be done now: the marketplace wants to be left alone, other work takes too long, or
 * a person works in another store there. That says nothing about what was asked for.
 */
export const isPutOff = (error: unknown): boolean =>
  hadNoTurn(error) || ['MARKET_COOLDOWN', 'OTHER_STORE_CHOSEN'].includes(codeOf(error) ?? '')
