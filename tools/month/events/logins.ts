import type { MarketArea } from '../../../shared/market/marketplace'
import { doriNaver, hanaNaver, hanaSt11, hanaToss } from '../../../stand-ins/seed'
import type { World } from '../world'

interface Login {
  name: string
  market: MarketArea
  /** The marketplace ends it. */
  end: () => unknown
  isIn: () => boolean
}

/** All that the seller has. */
export const loginsOf = ({ smartstore, toss, st11 }: World): Login[] => [
  ...[hanaNaver, doriNaver].map(
    ({ naverId }): Login => ({
      name: naverId,
      market: 'smartstore',
      end: () => smartstore.center.events.get('login-ends')?.run({ naverId }),
      isIn: () => smartstore.isLoggedIn(naverId),
    }),
  ),
  {
    name: hanaToss.email,
    market: 'toss',
    end: () => toss.logOut(hanaToss.email),
    isIn: () => toss.isLoggedIn(hanaToss.email),
  },
  {
    name: hanaSt11.loginId,
    market: 'st11',
    end: () => st11.sessions.logOut(st11.account(hanaSt11.loginId)),
    isIn: () => st11.sessions.has(hanaSt11.loginId),
  },
]
