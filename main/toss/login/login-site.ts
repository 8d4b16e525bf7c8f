import type { LoginScreen, LoginStatus } from '../../../shared/market/login'
import type { AccountLoginsDeps } from '../../market/login/account-logins'
import { addressOf, isWithin } from '../../market/center/page-address'
import type { TossAccounts } from '../accounts/toss-accounts'
import type { TossSlot } from '../accounts/toss-slots'
import { CENTER_HOST, isCenterPage, isLoginPage, LOGIN_PAGE, TOSS_PARENT } from '../hosts'

/**
 * What a login window shows, judged by its address only. Identity checks are on the pages of other companies, and cannot
 * be told apart from a login.
 */
function tossLoginScreen(url: string): LoginScreen {
  const { protocol, hostname } = addressOf(url)
  const isOurs = protocol === 'https:' && isWithin(hostname, TOSS_PARENT)
  return isOurs && !isLoginPage(url) ? 'app' : 'login'
}

/** How accounts log in at Toss. */
export function tossLoginSite(accounts: TossAccounts): AccountLoginsDeps<TossSlot>['site'] {
  /** Rejects while nobody is logged in. */
  async function check(slot: TossSlot, storeId?: string): Promise<LoginStatus> {
    const account = await accounts.askForLogin(slot)
    await accounts.loggedIn(slot, account)
    return accounts.statusOf(account, storeId)
  }
  return {
    market: 'toss',
    form: {
      host: CENTER_HOST,
      path: '/login',
      username: 'input[name="username"]',
      password: 'input[name="password"]',
      submit: 'form button[type="submit"]',
      remember: 'input[name="rememberEmail"]',
    },
    screen: tossLoginScreen,
    isCenter: isCenterPage,
    firstPage: () => LOGIN_PAGE,
    assertShop(storeId) {
      if (accounts.storeOf(storeId) === undefined) {
        throw new Error('스토어에 토스쇼핑 상점 ID가 없습니다.')
      }
    },
    check: (slot, { storeId }) => check(slot, storeId),
    checkClosed: check,
  }
}
