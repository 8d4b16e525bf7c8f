import type { Shell, WebPage } from '../../../platform/shell'
import type { CollectorStore } from '../../../shared/stores/store-record'
import { logCheckUnavailable } from '../../diagnostics/center-self-check'
import { prepareCenter } from '../../diagnostics/contracts'
import { deadline } from '../../market/center/center-deadline'
import { CenterWork, type SellerCenter } from '../../market/center/center-work'
import { governedLoad, queueRequests } from '../../market/traffic/governed-page'
import { LoggedOutError, type MarketGovernor } from '../../market/traffic/market-governor'
import { CENTER, WORK_PAGE } from '../hosts'
import type { SmartstoreSession } from '../session'
import { switchChannel } from './center-channel'
import { CenterPage } from './center-page'

interface SmartstoreCenterDeps {
  governor: MarketGovernor
  shell: Pick<Shell, 'openHiddenPage'>
  session: Pick<
    SmartstoreSession,
    | 'slots'
    | 'lock'
    | 'checkStatus'
    | 'isLoginOpen'
    | 'ensurePartition'
    | 'renewals'
    | 'sharedSession'
    | 'invalidateLoginChecks'
  >
  /** The stores as they are now, so that work never uses a store as it was. */
  listStores: () => Promise<readonly CollectorStore[]>
  /** Looks once a day whether the center runs a new version. */
  observeAssets: (page: WebPage) => Promise<unknown>
}

/** The way into the SmartStore seller center, for all hidden work there. */
export type SmartstoreCenter = CenterWork<CollectorStore, CenterPage>

export function openSmartstoreCenter(deps: SmartstoreCenterDeps): SmartstoreCenter {
  const { governor, shell, session } = deps
  return new CenterWork({
    governor,
    session,
    lock: session.lock,
    openPage(slot) {
      session.ensurePartition(slot)
      return shell.openHiddenPage(slot.partition)
    },
    center: sellerCenter(deps),
  })
}

const market = 'smartstore'

function sellerCenter({
  governor,
  session,
  listStores,
  observeAssets,
}: SmartstoreCenterDeps): SellerCenter<CollectorStore, CenterPage> {
  const merchantNos = new Map<string, string>()
  return {
    market,
    lockKind: 'naver-center',
    async storeOf(storeId) {
      const store = (await listStores()).find((known) => known.storeId === storeId)
      if (store === undefined) throw new Error('스토어를 찾을 수 없습니다.')
      return store
    },
    enter: (page) =>
      governedLoad(governor, market, page, () =>
        deadline(
          governor.clock,
          () => page.load(WORK_PAGE, { timeoutMs: 31_000 }),
          30_000,
          '페이지 로드 시간 초과 (30초)',
        ),
      ),
    async workFor(page, store, slot) {
      const { origin, pathname } = new URL(page.url())
      if (`${origin}/` !== CENTER || !pathname.startsWith('/o/v3/')) throw new LoggedOutError(market)
      // The center may have loaded a page anew since it was used last, and with it all that we had put there.
      await queueRequests(governor, market, page)
      await observeAssets(page).catch(logCheckUnavailable)
      await prepareCenter(page)
      const renewals = session.renewals(slot)
      // The center cannot be opened during the work, because that waits for the account.
      const shared = session.sharedSession(slot)
      const isSameSession = () => session.renewals(slot) === renewals
      const own = new CenterPage({ governor, page, store, isSameSession, shared, merchantNos })
      // Whoever had the account before may have worked for another store of it.
      const choose = () => switchChannel(own)
      await (shared ? shared.borrow(store.accountId, choose) : choose())
      return own
    },
    leave: async (slot) =>
      session
        .sharedSession(slot)
        ?.giveBack()
        .catch(() => {}),
    forgetLogin: () => session.invalidateLoginChecks(),
  }
}
