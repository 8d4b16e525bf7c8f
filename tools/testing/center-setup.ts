import { systemClock } from '../../main/base/clock'
import { filesIn } from '../../main/base/state-file'
import { centerSessions } from '../../main/smartstore/center/center-session'
import { openSmartstoreCenter } from '../../main/smartstore/center/smartstore-center'
import type { AccountSlot } from '../../main/market/market-session'
import { NaverAccounts } from '../../main/smartstore/accounts/naver-accounts'
import { SharedSession, storeOfSession } from '../../main/smartstore/center/shared-session'
import type { CollectorStore } from '../../shared/stores/store-record'
import { type SeededStore, stores } from '../../stand-ins/seed'
import { standInSmartstore } from '../../stand-ins/smartstore'
import { loginCookie, standInShell, type StandInShellOptions } from './stand-in-shell'

/** A seeded store in the form in which the collectors get it. */
export const collectorStore = ({ storeId, title, naverAccountId }: SeededStore): CollectorStore => ({
  storeId,
  title,
  marketplaceType: 'naver',
  accountId: naverAccountId,
})

/**
 * The stand-in seller center, and a desktop on which the accounts of all stores are logged in. Requests are not slowed
 * down. For tests and measurements of work in the center:
 *
 *     const setup = await centerSetup()
 *     await setup.withCenterSession(storeId, ({ run }) => run((page) => …))
 *     await setup.close()
 */
export async function centerSetup(options?: StandInShellOptions) {
  const smartstore = standInSmartstore()
  const { dataFolder, shell, governor, close } = await standInShell(smartstore.sites, options)
  const accounts = new NaverAccounts({
    dataFolder,
    file: filesIn(dataFolder),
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
    await session.cookies.set(loginCookie(smartstore.logIn(naverId)))
  }
  await accounts.listAccountChannels()

  const login = { open: false, center: false }
  const session = {
    slots: accounts.slots,
    lock: accounts.lock,
    pages: accounts.pages,
    ensurePartition: (slot: AccountSlot) => accounts.ensurePartition(slot),
    checkStatus: (storeId: string) => accounts.checkStatus(storeId),
    isLoginOpen: () => login.open,
    invalidateLoginChecks: () => accounts.invalidateLoginChecks(),
    renewals: (slot: AccountSlot) => accounts.renewals(slot),
    openings: (slot: AccountSlot) => accounts.openings(slot),
    channelOf: (slot: AccountSlot, accountId: string | undefined) => accounts.channelOf(slot, accountId),
    worked: (slot: AccountSlot) => accounts.worked(slot),
    worksFor: (slot: AccountSlot) => storeOfSession(accounts, slot),
    sharedSession: (slot: AccountSlot) =>
      login.center
        ? new SharedSession({
            chosen: stores[0].naverAccountId,
            worksFor: () => storeOfSession(accounts, slot),
            choose: async () => {},
            renewals: () => accounts.renewals(slot),
          })
        : undefined,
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
    /** Set `open` to act as if a login window were open, and `center` as if a person had the center open. */
    login,
    session,
    governor,
    look,
    access,
    withCenterSession: centerSessions(access, governor),
    /** The next work begins as if the center had not been used for a while: it opens a page, and chooses its store. */
    rest() {
      accounts.pages.closeAll()
      for (const slot of accounts.slots.all) accounts.countOpening(slot)
    },
    close,
  }
}
