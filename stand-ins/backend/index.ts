import { Site } from '../server'
import type { Account } from './account'
import { answerAppSettings } from './app-settings'
import { answerAutomation } from './automation'
import { answerErrorReports } from './error-reports'
import { answerNotifications } from './notifications'
import { type ProductPool, answerProducts } from './products'
import { answerReports } from './reports'
import { seededAccount, seededProducts } from './seed'
import { Sessions, answerSessions, tokenOf } from './sessions'
import { answerStores } from './stores'

export { failures } from './failures'

/**
 * The maker's backend with one seller (`seller` in `../seed.ts`) and their shop. `account` is what it holds of them:
 * read it, or change it to play what the application did not do itself.
 *
 *     const backend = standInBackend()
 *     const server = await startFakeServer([backend.site])
 *     backend.site.fail('GET /stores', failures.tooMany)
 *     backend.happen('end-sessions')
 */
export function standInBackend({ now = Date.now }: { now?: () => number } = {}) {
  const account = seededAccount(now())
  const pool: ProductPool = {
    products: seededProducts(now()),
    forbiddenWords: ['최저가', '정품'],
    askModel: () => ({}),
  }
  const sessions = new Sessions(now)
  const { accounts } = sessions
  accounts.push(account)
  const site = new Site<Account>('api.kovela.example', {
    session: (call) => sessions.accountWith(tokenOf(call)),
    who: ({ session }) => ({ account: session?.user.email }),
  })
  answerSessions(site, sessions)
  answerStores(site, now)
  answerAppSettings(site)
  answerAutomation(site, accounts, now)
  answerNotifications(site, accounts, now)
  answerReports(site)
  answerErrorReports(site, accounts, now)
  answerProducts(site, pool)
  return {
    site,
    /** The seeded one; those that signed up follow it in `accounts`. */
    account,
    accounts,
    pool,
    /** A valid token of the seeded account, for a test that does not sign in. */
    signIn: (who = account) => sessions.open(who),
    /** What a person triggers from the control page. */
    happen: (event: string, input: Record<string, string> = {}) => site.events.get(event)?.run(input),
  }
}
