import { Site } from '../ground'
import { type LoginMode, seededAccounts } from './accounts'
import { addressBook } from './address-book'
import { centerLogin } from './center-login'
import { commerceLogin } from './commerce-login'
import { CENTER_HOST } from './hosts'
import { naverLogin } from './naver-login'
import { Sessions, type Visitor } from './sessions'
import { Sources } from './sources'

/**
 * The SmartStore seller center with its two ways to log in. Failures are aimed at an account by its Naver ID or at the
 * store in which a session works:
 *
 *     const { center, account } = standInSmartstore()
 *     center.fail('GET /api/login/channels', { status: 500, who: { account: 'hana_market' } })
 *     center.fail('POST /o/v3/graphql', { status: 429, who: { channel: 'ncp_hana_02' } })
 */
export function standInSmartstore() {
  const accounts = seededAccounts()
  const sessions = new Sessions()
  const sources = new Sources()
  const center = new Site<Visitor>(CENTER_HOST, {
    session: ({ cookies }) => sessions.visitor(cookies),
    who: ({ session, cookies }) => ({
      account: (session?.work?.account ?? session?.account)?.naverId,
      channel: session?.work?.channel?.accountId,
      session: cookies.NSI,
    }),
  })
  const pages = centerLogin(center, sessions, sources)
  const books = addressBook(center, accounts)

  const account = (naverId: string) => {
    const found = accounts.find((other) => other.naverId === naverId)
    if (!found) throw new Error(`nobody has the Naver ID ${naverId}`)
    return found
  }

  center.event('login-ends', {
    title: 'A login ends',
    fields: ['naverId'],
    run: ({ naverId = '' }) => sessions.logOut(account(naverId)),
  })
  center.event('login-mode', {
    title: 'The next logins meet: ok, two-factor, captcha or wrong-password',
    fields: ['naverId', 'mode'],
    run: ({ naverId = '', mode = '' }) => {
      const modes: readonly LoginMode[] = ['ok', 'two-factor', 'wrong-password', 'captcha']
      const known = modes.find((other) => other === mode)
      if (!known) throw new Error(`no login mode is called ${mode}`)
      account(naverId).mode = known
    },
  })

  let letIn = () => {}
  center.event('center-blocks', {
    title: 'The center blocks us (status 429, or 403 for long)',
    fields: ['status'],
    run: ({ status }) => {
      letIn()
      letIn = center.fail(
        '* /*',
        status === '403' ? { status: 403, body: 'error code: 1015' } : { status: 429 },
      )
    },
  })
  center.event('center-lets-in', { title: 'The center lets us in again', run: () => letIn() })

  return {
    sites: [center, commerceLogin(accounts, sessions), naverLogin(accounts, sessions)],
    center,
    accounts,
    account,
    sessions,
    sources,
    pages,
    books,
  }
}
