import type { TossAccountLogin } from '../../shared/toss/accounts'
import type { Clock } from '../base/clock'
import { AnswerGuard } from '../market/center/answer-guard'
import { type AccountLoginsDeps, AccountLogins } from '../market/login/account-logins'
import { accountSession } from '../market/login/account-session'
import type { MarketSessionApi } from '../market/market-session'
import { TossAccounts, type TossAccountsDeps } from './accounts/toss-accounts'
import type { TossSlot } from './accounts/toss-slots'
import { judgeTossResponse } from './envelope'
import { CLAIM_PAGES, ORDERS_PAGE } from './hosts'
import { tossLoginSite } from './login/login-site'

type TossSessionDeps = Omit<TossAccountsDeps, 'guard' | 'shell'> &
  Omit<AccountLoginsDeps<TossSlot>, 'accounts' | 'site' | 'shell'> & {
    shell: TossAccountsDeps['shell'] & AccountLoginsDeps<TossSlot>['shell']
  }

export type TossSession = ReturnType<typeof openTossSession>

export const openTossGuard = (clock: Clock): AnswerGuard =>
  new AnswerGuard({ clock, market: 'toss', judge: judgeTossResponse })

/** The logins of Toss Shopping, as the rest of the application uses them. */
export function openTossSession(deps: TossSessionDeps) {
  const guard = openTossGuard(deps.clock)
  const accounts = new TossAccounts({ ...deps, guard })
  const logins = new AccountLogins<TossSlot>({ ...deps, accounts, site: tossLoginSite(accounts) })
  const session = {
    ...accountSession(accounts, logins, { orders: ORDERS_PAGE, claims: CLAIM_PAGES }),
    slots: accounts.slots,
    selectedSlot: (slotKey: string, merchantId: string) => accounts.selectedMerchantSlot(slotKey, merchantId),
    loginNewAccount: async () => accounts.accountLogin(await logins.loginNewAccount()),
  } satisfies MarketSessionApi<TossAccountLogin, TossSlot> & Record<string, unknown>
  return { ...session, guard, accounts }
}
