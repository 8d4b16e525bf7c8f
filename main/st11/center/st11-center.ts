import type { Shell } from '../../../platform/shell'
import { SECOND } from '../../../shared/base/time'
import { codeOf } from '../../base/errors'
import type { AnswerGuard } from '../../market/center/answer-guard'
import { deadline } from '../../market/center/center-deadline'
import { CenterWork, type SellerCenter } from '../../market/center/center-work'
import { governedLoad, queueRequests } from '../../market/traffic/governed-page'
import { LoggedOutError, type MarketGovernor } from '../../market/traffic/market-governor'
import type { St11Accounts, St11Store } from '../accounts/st11-accounts'
import { WORK_PAGE } from '../hosts'
import { St11Page } from './st11-page'

interface St11CenterDeps {
  governor: MarketGovernor
  guard: AnswerGuard
  shell: Pick<Shell, 'openHiddenPage'>
  accounts: St11Accounts
  isLoginOpen: (storeId: string) => boolean
}

/**
 * The way into the seller office of 11번가, for all hidden work there:
 *
 *     const counts = await center.work(storeId, { label: '주문 수집', priority: 'order' }, (page, { sellerNo }) =>
 *       page.call(`${APIS}/my11st/seller/claim/counts`),
 *     )
 *
 * The label stands in messages: "11번가 주문 수집 응답 시간 초과". Errors are those of `CenterWork` and `St11Page.call`; each
 * has its failure class in `cls`.
 */
export type St11Center = CenterWork<St11Store, St11Page>

const market = 'st11'

/**
 * Orders and products each have their own way in, because an account has a lock for each. Work of one must not start
 * other work of the same one on the same account.
 */
export function openSt11Center(deps: St11CenterDeps): Record<'orders' | 'products', St11Center> {
  const { governor, shell, accounts, isLoginOpen } = deps
  const centerFor = (lane: 'orders' | 'products') =>
    new CenterWork({
      governor,
      lock: accounts.locks[lane],
      session: {
        slots: accounts.slots,
        isLoginOpen,
        checkStatus: (storeId) => accounts.statusForWork(storeId),
      },
      openPage: ({ partition }) => shell.openHiddenPage(partition),
      center: sellerCenter(deps, `st11-${lane}`),
    })
  return { orders: centerFor('orders'), products: centerFor('products') }
}

const sellerCenter = (
  { governor, guard, accounts }: St11CenterDeps,
  lockKind: string,
): SellerCenter<St11Store, St11Page> => ({
  market,
  lockKind,
  async storeOf(storeId) {
    const store = accounts.storeOf(storeId)
    if (store === undefined) throw new LoggedOutError(market)
    return store
  },
  async enter(page, slot) {
    try {
      await governedLoad(governor, market, page, () =>
        deadline(
          governor.clock,
          () => page.load(WORK_PAGE, { timeoutMs: 31 * SECOND }),
          30 * SECOND,
          '11번가 페이지 로드 시간 초과 (30초)',
        ),
      )
    } catch (error) {
      // A page that never comes may be a block, which only an answer can tell.
      if (codeOf(error) === 'TIMEOUT') await accounts.mustNotBeBlocked(slot)
      throw error
    }
  },
  async workFor(page, store, slot, label) {
    await queueRequests(governor, market, page)
    await accounts.keepLogin(slot)
    return new St11Page({
      governor,
      guard,
      page,
      store,
      label,
      twoFactorMet: () => accounts.twoFactorMet(slot),
      inDoubt: () => accounts.forgetCheck(slot),
    })
  },
  forgetLogin: (slot) => accounts.forgetCheck(slot),
  // The office may have renewed its cookies meanwhile, and new ones end with the browser.
  leave: (slot) => accounts.keepLogin(slot),
})
