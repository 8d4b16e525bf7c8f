import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { systemClock } from '../main/base/clock'
import { unpacedGovernor } from '../main/market/unpaced-governor'
import { centerSessions } from '../main/smartstore/center/center-session'
import { openSmartstoreCenter } from '../main/smartstore/center/smartstore-center'
import type { AccountSlot } from '../main/market/market-session'
import { NaverAccounts } from '../main/smartstore/accounts/naver-accounts'
import { testShell } from '../platform/chromium/test-shell'
import type { CollectorStore } from '../shared/stores/store-record'
import { startFakeServer } from '../stand-ins/server'
import { type SeededStore, stores } from '../stand-ins/seed'
import { standInSmartstore } from '../stand-ins/smartstore'

/** A seeded store in the form in which the collectors get it. */
export const collectorStore = ({ storeId, title, naverAccountId }: SeededStore): CollectorStore => ({
  storeId,
  title,
  marketplaceType: 'naver',
  accountId: naverAccountId,
})

/**
 * The stand-in seller center, and a browser in which the accounts of all stores are logged in. Requests are not slowed
 * down. For tests and measurements of work in the center:
 *
 *     const setup = await centerSetup()
 *     await setup.withCenterSession(storeId, ({ run }) => run((page) => …))
 *     await setup.close()
 */
export async function centerSetup() {
  const folder = await mkdtemp(join(tmpdir(), 'center-setup-'))
  const smartstore = standInSmartstore()
  const server = await startFakeServer(smartstore.sites)
  const shell = testShell({ dataFolder: folder, standIns: server.address })
  // Without a page that stays, the browser would open a window for each hidden one.
  await shell.openHiddenPage('persist:stays')
  const governor = unpacedGovernor()

  const accounts = new NaverAccounts({
    dataFolder: folder,
    clock: systemClock,
    governor,
    shell,
    loginEnded: async () => {},
  })
  accounts.refreshStoreMappings(
    stores.map(({ storeId, title, naverAccountId }) => ({
      storeId,
      title,
      credentials: { naver: { accountId: naverAccountId } },
    })),
  )
  for (const naverId of new Set(stores.map(({ naver }) => naver.naverId))) {
    const { session } = accounts.ensurePartition(accounts.slots.create())
    const cookie = { ...smartstore.logIn(naverId), hostOnly: false, path: '/', secure: true, httpOnly: true }
    // oxlint-disable-next-line no-await-in-loop -- two accounts
    await session.cookies.set(cookie)
  }
  await accounts.listAccountChannels()

  const login = { open: false }
  const session = {
    slots: accounts.slots,
    lock: accounts.lock,
    ensurePartition: (slot: AccountSlot) => accounts.ensurePartition(slot),
    checkStatus: (storeId: string) => accounts.checkStatus(storeId),
    isLoginOpen: () => login.open,
    invalidateLoginChecks: () => accounts.invalidateLoginChecks(),
  }
  /** Looks for a new version of the center; tests may let it fail. */
  const look = { observeAssets: async (): Promise<unknown> => false }
  const access = openSmartstoreCenter({
    governor,
    shell,
    session,
    listStores: async () => stores.map(collectorStore),
    observeAssets: () => look.observeAssets(),
  })
  return {
    ...smartstore,
    shell,
    accounts,
    /** Set `open` to act as if a login window were open, for all accounts. */
    login,
    session,
    governor,
    look,
    access,
    withCenterSession: centerSessions(access, governor),
    async close() {
      await shell.close()
      await server.stop()
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
