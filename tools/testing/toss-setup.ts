import { systemClock } from '../../main/base/clock'
import { filesIn } from '../../main/base/state-file'
import { HttpClient } from '../../main/base/http-client'
import { TossAccounts } from '../../main/toss/accounts/toss-accounts'
import { openTossCenter } from '../../main/toss/center/toss-center'
import { openTossGuard } from '../../main/toss/session'
import type { CollectorStore, Store } from '../../shared/stores/store-record'
import { pictureSite } from '../../stand-ins/ownerclan/pictures'
import { hanaToss, otherTossShop, tossStore } from '../../stand-ins/seed'
import { standInToss } from '../../stand-ins/toss'
import { connectionOver } from '../simulated/connection'
import { Network } from '../simulated/network'
import { loginCookie, standInShell, type StandInShellOptions } from './stand-in-shell'

/** Two stores of one account. */
export const tossStores = [
  { storeId: tossStore.storeId, title: tossStore.title, toss: tossStore.toss },
  { storeId: 'store-hana-toss-camping', title: '하나캠핑 토스점', toss: otherTossShop },
] as const

export const tossStoreRecords = tossStores.map(
  ({ storeId, title, toss }): Store => ({
    storeId,
    title,
    managedBy: 'app',
    marketplaceType: 'toss',
    credentials: { toss },
  }),
)

/** The same in the form in which the collectors get them. */
export const tossCollectorStores = tossStores.map(
  ({ storeId, title }): CollectorStore => ({ storeId, title, marketplaceType: 'toss' }),
)

/**
 * The stand-in Toss center, and a desktop on which the account of both stores is logged in. Requests are not slowed
 * down. For tests and measurements of work in the center:
 *
 *     const setup = await tossSetup()
 *     await setup.access.orders.work(storeId, { label: 'test', priority: 'order' }, (page) => page.call('/…'))
 *     await setup.close()
 */
export async function tossSetup(options?: StandInShellOptions) {
  const toss = standInToss()
  // Requests of the page itself would only disturb those of a test.
  toss.pages.asksForNews = false
  const { dataFolder, shell, governor, close } = await standInShell(toss.sites, options)
  const guard = openTossGuard(systemClock)
  const accounts = new TossAccounts({ file: filesIn(dataFolder), clock: systemClock, governor, shell, guard })
  accounts.setStores(tossStoreRecords)

  const slot = accounts.slots.create()
  /** Logs the account in as a finished login window does. */
  const logIn = async () => {
    await shell.session(slot.partition).cookies.set(loginCookie(toss.logIn(hanaToss.email)))
    await accounts.loggedIn(slot, await accounts.askForLogin(slot))
    governor.markLoggedIn('toss', slot.slotId)
  }
  await logIn()

  const pictures = pictureSite()
  const login = { open: false }
  const access = openTossCenter({
    clock: systemClock,
    governor,
    shell,
    guard,
    accounts,
    isLoginOpen: () => login.open,
  })
  return {
    ...toss,
    shell,
    governor,
    accounts,
    slot,
    /** Set `open` to act as if a login window were open, for all accounts. */
    login,
    logInAgain: logIn,
    access,
    /** Those of the supplier. */
    pictures,
    /** The application's own requests, without a login. */
    http: new HttpClient({
      clock: systemClock,
      connection: connectionOver(new Network({ clock: systemClock, sites: [...toss.sites, pictures.site] })),
    }),
    async close() {
      accounts.stop()
      await close()
    },
  }
}
