import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { systemClock } from '../main/base/clock'
import { unpacedGovernor } from '../main/market/unpaced-governor'
import { TossAccounts } from '../main/toss/accounts/toss-accounts'
import { openTossCenter } from '../main/toss/center/toss-center'
import { openTossGuard } from '../main/toss/session'
import { testShell } from '../platform/chromium/test-shell'
import type { CollectorStore, Store } from '../shared/stores/store-record'
import { hanaToss, otherTossShop, tossStore } from '../stand-ins/seed'
import { startFakeServer } from '../stand-ins/server'
import { standInToss } from '../stand-ins/toss'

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
 * The stand-in Toss center, and a browser in which the account of both stores is logged in. Requests are not slowed
 * down. For tests and measurements of work in the center:
 *
 *     const setup = await tossSetup()
 *     await setup.access.orders.work(storeId, { label: 'test', priority: 'order' }, (page) => page.call('/…'))
 *     await setup.close()
 */
export async function tossSetup() {
  const folder = await mkdtemp(join(tmpdir(), 'toss-setup-'))
  const toss = standInToss()
  // Requests of the page itself would only disturb those of a test.
  toss.pages.asksForNews = false
  const server = await startFakeServer(toss.sites)
  const shell = testShell({ dataFolder: folder, standIns: server.address })
  // Without a page that stays, the browser would open a window for each hidden one.
  await shell.openHiddenPage('persist:stays')
  const governor = unpacedGovernor()
  const guard = openTossGuard(systemClock)
  const accounts = new TossAccounts({ dataFolder: folder, clock: systemClock, governor, shell, guard })
  accounts.setStores(tossStoreRecords)

  const slot = accounts.slots.create()
  /** Logs the account in as a finished login window does. */
  const logIn = async () => {
    const cookie = { ...toss.logIn(hanaToss.email), hostOnly: false, path: '/', secure: true, httpOnly: true }
    const expires = Date.now() / 1000 + 3600
    await shell.session(slot.partition).cookies.set({ ...cookie, expires })
    await accounts.loggedIn(slot, await accounts.askForLogin(slot))
    governor.markLoggedIn('toss', slot.slotId)
  }
  await logIn()

  const login = { open: false }
  const session = {
    slots: accounts.slots,
    isLoginOpen: () => login.open,
    checkStatus: (storeId: string) => accounts.checkStatus(storeId),
  }
  const access = openTossCenter({
    clock: systemClock,
    governor,
    shell,
    guard,
    accounts,
    session,
    listStores: async () => tossCollectorStores,
  })
  return {
    ...toss,
    shell,
    governor,
    accounts,
    slot,
    session,
    /** Set `open` to act as if a login window were open, for all accounts. */
    login,
    logInAgain: logIn,
    access,
    async close() {
      accounts.stop()
      await shell.close()
      await server.stop()
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
