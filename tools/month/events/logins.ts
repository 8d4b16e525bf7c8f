import type { MarketArea } from '../../../shared/market/marketplace'
import { doriNaver, hanaNaver, hanaSt11, hanaToss } from '../../../stand-ins/seed'
import { CENTER as SMARTSTORE } from '../../../stand-ins/smartstore/hosts'
import { OFFICE } from '../../../stand-ins/st11/hosts'
import { CENTER as TOSS } from '../../../stand-ins/toss/hosts'
import type { TypedAccount } from '../../simulated/login-form'
import type { World } from '../world'

export interface Login {
  name: string
  market: MarketArea
  /** What a person types. */
  account: TypedAccount
  /** Logs in elsewhere. Whoever has this cookie is logged in. */
  cookie: () => { name: string; value: string; domain: string }
  /** Where the marketplace leads after the login. */
  page: string
  /** The marketplace ends it, on all computers. */
  end: () => unknown
  isIn: () => boolean
}

/** All that the seller has. */
export const loginsOf = ({ smartstore, toss, st11 }: World): Login[] => [
  ...[hanaNaver, doriNaver].map(
    ({ naverId, commerceId }): Login => ({
      name: naverId,
      market: 'smartstore',
      account: { username: commerceId, password: smartstore.account(naverId).password },
      cookie: () => smartstore.logIn(naverId),
      page: `${SMARTSTORE}/#/home/dashboard`,
      end: () => smartstore.center.events.get('login-ends')?.run({ naverId }),
      isIn: () => smartstore.isLoggedIn(naverId),
    }),
  ),
  {
    name: hanaToss.email,
    market: 'toss',
    account: { username: hanaToss.email, password: toss.account(hanaToss.email).password },
    cookie: () => toss.logIn(hanaToss.email),
    page: TOSS,
    end: () => toss.logOut(hanaToss.email),
    isIn: () => toss.isLoggedIn(hanaToss.email),
  },
  {
    name: hanaSt11.loginId,
    market: 'st11',
    account: { username: hanaSt11.loginId, password: st11.account(hanaSt11.loginId).password },
    cookie: () => st11.logIn(hanaSt11.loginId),
    page: OFFICE,
    end: () => st11.sessions.logOut(st11.account(hanaSt11.loginId)),
    isIn: () => st11.sessions.has(hanaSt11.loginId),
  },
]
