import type { WebPage } from '../../../platform/shell'
import { CodedError } from '../../base/errors'
import { prepareCenter } from '../../diagnostics/contracts'
import { deadline } from '../../market/center-deadline'
import { centerSlotLock } from '../../market/center-slot-lock'
import { governedLoad, queueRequests } from '../../market/governed-page'
import { governor, type LanePriority, LoggedOutError } from '../../market/market-governor'
import type { AccountSlot, MarketSessionApi } from '../../market/market-session'

interface CenterAccessDeps {
  session: Pick<MarketSessionApi, 'slots' | 'checkStatus' | 'isLoginOpen'>
  /** Opens a hidden page in the browser session of this account. */
  openPage(slot: AccountSlot): Promise<WebPage>
  observeAssets(page: WebPage): Promise<unknown>
}

interface CenterJob {
  /** Names the work to the person who reads why something waits. */
  label: string
  priority: LanePriority
  /** Its name in the log of what is left out for a logged-out account; the label unless given. */
  job?: string
}

/**
 * The way to a hidden page of the seller center, the same for all work there:
 *
 *     await center.inSlot(storeId, { label: '발주확인', priority: 'order' }, async (slot) => {
 *       await center.assertLoggedIn(storeId, slot)
 *       return center.onPage(slot, pageUrl, { limitMs: 45_000, tooLong: '…' }, async (page) => {
 *         await switchChannel(page, store)
 *         return centerCall(page, storeId, confirmation.call('confirm', numbers))
 *       })
 *     })
 *
 * Work on a page of its own that takes several turns goes through `withCenterSession`.
 */
export class CenterAccess {
  constructor(private readonly deps: CenterAccessDeps) {}

  /** Gives the work the store's account to itself. Sends no request for an account that is known to be logged out. */
  async inSlot<Result>(
    storeId: string,
    { label, priority, job = label }: CenterJob,
    work: (slot: AccountSlot) => Promise<Result>,
  ): Promise<Result> {
    const slot = this.deps.session.slots.get(storeId)
    if (slot === undefined || governor.skipLoggedOut('smartstore', slot.slotId, job, storeId)) {
      throw new LoggedOutError('smartstore')
    }
    return holdSlot(slot, { label, priority }, () => work(slot))
  }

  /** Asked under the slot's lock: the login may have ended while the work waited for it. */
  async assertLoggedIn(storeId: string, slot: AccountSlot) {
    const { session } = this.deps
    const assertNoLogin = () => {
      if (session.isLoginOpen(storeId)) {
        throw new CodedError('LOGIN_OPEN', '로그인 창이 열려 있습니다.', { cls: 'auth' })
      }
    }
    assertNoLogin()
    const { state, message } = await session.checkStatus(storeId)
    if (state !== 'logged-in') throw message ? new Error(message) : new LoggedOutError('smartstore')
    assertNoLogin()
    // The check may have found the store on another login, whose lock we do not have.
    if (session.slots.get(storeId)?.slotId !== slot.slotId) throw new LoggedOutError('smartstore')
  }

  /** Runs the work on a page of its own. When its time is up the page ends, and with it whatever still runs there. */
  async onPage<Result>(
    slot: AccountSlot,
    pageUrl: string,
    { limitMs, tooLong, signal }: { limitMs: number; tooLong: string; signal?: AbortSignal },
    work: (page: WebPage) => Promise<Result>,
  ): Promise<Result> {
    const page = await this.openPage(slot)
    const whole = async () => {
      await this.enter(page, pageUrl)
      return work(page)
    }
    try {
      return await deadline(whole, limitMs, tooLong, signal)
    } finally {
      page.destroy()
    }
  }

  /** A blank page, to `enter` the center with. Whoever opens it ends it. */
  openPage(slot: AccountSlot): Promise<WebPage> {
    return this.deps.openPage(slot)
  }

  /**
   * Loads the center's work page and watches what it is answered from then on. Rejects with a `LoggedOutError` when the
   * center shows its login instead.
   */
  async enter(page: WebPage, pageUrl: string) {
    await governedLoad('smartstore', page, () =>
      deadline(() => page.load(pageUrl, { timeoutMs: 31_000 }), 30_000, '페이지 로드 시간 초과 (30초)'),
    )
    await this.#watch(page, pageUrl)
  }

  /** For a page that has been entered before: the center may have loaded it anew since, or asked for a login. */
  async enterAgain(page: WebPage, pageUrl: string) {
    await queueRequests('smartstore', page)
    await this.#watch(page, pageUrl)
  }

  async #watch(page: WebPage, pageUrl: string) {
    const arrived = new URL(page.url())
    if (arrived.origin !== new URL(pageUrl).origin || !arrived.pathname.startsWith('/o/v3/')) {
      throw new LoggedOutError('smartstore')
    }
    await this.deps.observeAssets(page)
    await prepareCenter(page)
  }
}

/** The marketplace's lane first, then the account: in this order everywhere. `waitMs` limits the wait for the account. */
export const holdSlot = <Result>(
  { slotId }: AccountSlot,
  { label, priority, waitMs }: { label: string; priority: LanePriority; waitMs?: number },
  work: () => Promise<Result>,
): Promise<Result> =>
  governor.run('smartstore', priority, label, () => centerSlotLock.run(slotId, work, waitMs), {
    needs: { kind: 'naver-center', slot: slotId },
  })
