import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { systemClock } from '../main/base/clock'
import { governor } from '../main/market/market-governor'
import { CenterAccess } from '../main/smartstore/center/center-access'
import { centerSessions } from '../main/smartstore/center/center-session'
import { configureOrderCollector } from '../main/smartstore/collection/collector-context'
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
  governor.configure({
    pace: { smartstore: { gapMs: [0, 0], perMinute: 60_000_000 } },
    unitPause: [0, 0],
  })
  configureOrderCollector(async () => stores.map(collectorStore))

  const accounts = new NaverAccounts({
    dataFolder: folder,
    clock: systemClock,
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
    checkStatus: (storeId: string) => accounts.checkStatus(storeId),
    isLoginOpen: () => login.open,
    invalidateLoginChecks: () => accounts.invalidateLoginChecks(),
  }
  const center = new CenterAccess({
    session,
    openPage: (slot) => {
      accounts.ensurePartition(slot)
      return shell.openHiddenPage(slot.partition)
    },
    observeAssets: async () => false,
  })
  return {
    ...smartstore,
    shell,
    accounts,
    /** Set `open` to act as if a login window were open, for all accounts. */
    login,
    session,
    access: center,
    withCenterSession: centerSessions(center),
    async close() {
      await shell.close()
      await server.stop()
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
