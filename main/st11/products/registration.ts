import { ST11_REGISTER_PAUSED, ST11_REGISTER_PAUSED_MESSAGE } from '../../../shared/st11/register-pause'
import { type MarketRegistration, refusal, unbuiltRegistration } from '../../market/products/registration'

/** Returns the reason while a release has paused all registrations in the office. */
export const registrationPause = (isPaused = ST11_REGISTER_PAUSED) =>
  isPaused ? refusal(ST11_REGISTER_PAUSED_MESSAGE) : undefined

export const st11Registration: MarketRegistration = {
  ...unbuiltRegistration,
  closed: () => registrationPause() ?? unbuiltRegistration.closed(),
}
