import type { St11AccountLogin } from '../../shared/st11/accounts'
import type { Clock } from '../base/clock'
import { AnswerGuard } from '../market/center/answer-guard'
import { type AccountLoginsDeps, AccountLogins } from '../market/login/account-logins'
import { accountSession } from '../market/login/account-session'
import type { MarketSessionApi } from '../market/market-session'
import { St11Accounts, type St11AccountsDeps } from './accounts/st11-accounts'
import type { St11Slot } from './accounts/st11-slots'
import { OFFICE } from './hosts'
import { st11LoginSite } from './login/login-site'
import { judgeSt11Response, st11BodyHint } from './session-response'

/** The delivery management of the seller office. */
const pages = {
  orders: `${OFFICE}/view/35930`,
  claims: { RETURN: `${OFFICE}/view/6511`, EXCHANGE: `${OFFICE}/view/6520` },
}

type St11SessionDeps = Omit<St11AccountsDeps, 'guard' | 'shell'> &
  Omit<AccountLoginsDeps<St11Slot>, 'accounts' | 'site' | 'shell'> & {
    shell: St11AccountsDeps['shell'] & AccountLoginsDeps<St11Slot>['shell']
  }

export type St11Session = ReturnType<typeof openSt11Session>

export const openSt11Guard = (clock: Clock): AnswerGuard =>
  new AnswerGuard({ clock, market: 'st11', judge: judgeSt11Response, hint: st11BodyHint })

/** The logins of 11번가, as the rest of the application uses them. */
export function openSt11Session(deps: St11SessionDeps) {
  const guard = openSt11Guard(deps.clock)
  const accounts = new St11Accounts({ ...deps, guard })
  const logins = new AccountLogins<St11Slot>({ ...deps, accounts, site: st11LoginSite(accounts) })
  const session = {
    ...accountSession(accounts, logins, pages),
    slots: accounts.slots,
    selectedSlot: (slotKey: string, sellerNo: string) => accounts.selectedSellerSlot(slotKey, sellerNo),
    isTwoFactor: (slotId) => accounts.isTwoFactor(slotId),
    loginNewAccount: async () => accounts.accountLogin(await logins.loginNewAccount()),
  } satisfies MarketSessionApi<St11AccountLogin, St11Slot> & Record<string, unknown>
  return { ...session, guard, accounts }
}
