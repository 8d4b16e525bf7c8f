import { Site } from '../server'
import type { Account } from './account'
import { appSettingsRoutes } from './app-settings'
import { automationRoutes } from './automation'
import { errorReportRoutes } from './error-reports'
import { LanguageModel } from './language-model'
import { notificationRoutes, type SupplierItem } from './notifications'
import { followSupplier, type ProductPool, productRoutes } from './products'
import { reportRoutes } from './reports'
import { seededAccount, seededProducts } from './seed'
import { Sessions, sessionRoutes, tokenOf } from './sessions'
import { storeRoutes } from './stores'
import { tagIndex } from './tag-index'

export { failures } from './failures'

interface BackendOptions {
  now?: () => number
  /** Lets an account of the supplier read items. */
  registerPartner?: (userName: string) => void
  /** What the supplier has. */
  supplierItem?: (itemKey: string) => SupplierItem | undefined
}

/**
 * The maker's backend with one seller (`seller` in `../seed.ts`) and their stores. `account` is their data: read it, or
 * change it as if another computer had.
 *
 *     const backend = standInBackend()
 *     const server = await startFakeServer([backend.site])
 *     backend.site.fail('GET /stores', failures.tooMany)
 *     backend.trigger('end-sessions')
 */
export function standInBackend({
  now = Date.now,
  registerPartner,
  supplierItem = () => undefined,
}: BackendOptions = {}) {
  const account = seededAccount(now())
  const pool: ProductPool = {
    products: seededProducts(now()),
    forbiddenWords: ['최저가', '정품'],
    model: new LanguageModel(),
    tags: tagIndex(),
  }
  const sessions = new Sessions(now)
  const { accounts } = sessions
  accounts.push(account)
  const site = new Site<Account>('api.kovela.example', {
    session: (call) => sessions.accountWith(tokenOf(call)),
    who: ({ session }) => ({ account: session?.user.email }),
  })
  sessionRoutes(site, sessions)
  storeRoutes(site, now, registerPartner)
  appSettingsRoutes(site)
  automationRoutes(site, accounts, now)
  notificationRoutes(site, accounts, {
    now,
    supplierItem,
    changed: (itemKey, item) => followSupplier(pool, itemKey, item, now()),
  })
  reportRoutes(site)
  errorReportRoutes(site, accounts, now)
  productRoutes(site, pool)
  return {
    site,
    /** The backend and what it refers to. */
    sites: [site, pool.tags.site] as const,
    /** The seeded account, the first in `accounts`; sign-ups add more. */
    account,
    accounts,
    pool,
    /** Returns a valid token, for tests that do not sign in by a call. */
    signIn: (who = account) => sessions.open(who),
    /** Runs an event, as the control page does. */
    trigger: (event: string, input: Record<string, string> = {}) => site.events.get(event)?.run(input),
  }
}
