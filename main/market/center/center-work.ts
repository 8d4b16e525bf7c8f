import type { WebPage } from '../../../platform/shell'
import type { LoginState } from '../../../shared/market/login'
import type { MarketArea } from '../../../shared/market/marketplace'
import { CodedError } from '../../base/errors'
import { centerFailure, deadline } from './center-deadline'
import type { CenterSlotLock } from './center-slot-lock'
import { isStillWorking } from '../traffic/governed-page'
import { freshPages, type KeptPage, type PageKeeper } from './kept-page'
import { type LanePriority, LoggedOutError, type MarketGovernor } from '../traffic/market-governor'
import type { AccountSlot, MarketSessionApi } from '../market-session'

/** What is special about the seller center of one marketplace; `CenterWork` does the rest. */
export interface SellerCenter<Store, Page> {
  readonly market: MarketArea
  /** The name under which the governor knows the lock that this work takes. */
  readonly lockKind: string
  /** Looks the store up anew. Rejects with a message for the seller when it can't. */
  storeOf(storeId: string): Promise<Store>
  /** Loads the center into a new page. */
  enter: (page: WebPage, slot: AccountSlot) => Promise<void>
  /** Whether a page that was kept still shows the center. Otherwise the work gets a new one. */
  canReuse?: (page: WebPage) => boolean | Promise<boolean>
  /**
   * Makes the page work for this store, whatever it was used for before. Returns the object that the work gets: the
   * page with the marketplace's own way to send requests. `label` names the work in messages.
   */
  workFor(page: WebPage, store: Store, slot: AccountSlot, label: string): Promise<Page>
  /** Called when work in the account ends, before other work may begin there. Must not reject. */
  leave?: (slot: AccountSlot) => Promise<void>
  /** Called when work in the account has gone well. */
  worked?: (slot: AccountSlot) => void
  /**
   * Has the next check of the account ask the center anew. Where the center's own session may end before the login does,
   * that begins a new one.
   */
  forgetLogin: (slot: AccountSlot) => void
}

interface CenterWorkDeps<Store, Page> {
  governor: MarketGovernor
  lock: CenterSlotLock
  /** Its `checkStatus` may reject with the reason why the account could not be checked. */
  session: Pick<MarketSessionApi, 'slots' | 'checkStatus' | 'isLoginOpen'>
  /** Opens a hidden page in the browser session of this account. */
  openPage: (slot: AccountSlot) => Promise<WebPage>
  /** Where work without a kept page gets its page from. By default it is a new one each time. */
  pages?: PageKeeper
  center: SellerCenter<Store, Page>
}

export interface CenterJob {
  /** Shown to the seller as the reason why something else waits. */
  label: string
  /** Ignored when the work is part of another job, whose priority it then has. */
  priority: LanePriority
  /** What the log calls the work when it is skipped for a logged-out account. The label unless given. */
  job?: string
  /** How long the work may wait for the account after it has got the marketplace's lane. */
  waitMs?: number
}

export interface PageLimits {
  /** Names the work in messages. That of the job unless given. */
  label?: string
  /**
   * The limit from opening the page to the end of the work. Without it only the limits of the single requests apply.
   */
  limitMs?: number
  /** The message when the time is up. */
  tooLong?: string
  signal?: AbortSignal
  /** A page that stays open afterwards. */
  kept?: KeptPage
  /** The work changes nothing, so it may begin anew when the center's session ends in its middle. */
  readsOnly?: boolean
}

type PageTask<Store, Page, Result> = (page: Page, store: Store) => Promise<Result>

/** Runs work on a page for the store whose turn it is. */
export type OnPage<Store, Page> = <Result>(
  limits: PageLimits,
  task: PageTask<Store, Page, Result>,
) => Promise<Result>

/**
 * The one way into the seller center of a marketplace:
 *
 *     await center.work(storeId, { label: '발주확인', priority: 'order', limitMs: 45_000, tooLong: '…' }, (page, store) => …)
 *
 * The work begins when it has the marketplace's lane and the store's account to itself, the account is logged in, and
 * the page works for this store. When it ends, or its time is up, the page ends with all that still runs there.
 */
export class CenterWork<Store extends { storeId: string }, Page> {
  constructor(private readonly deps: CenterWorkDeps<Store, Page>) {}

  storeOf(storeId: string): Promise<Store> {
    return this.deps.center.storeOf(storeId)
  }

  work<Result>(
    wanted: string | Store,
    options: CenterJob & PageLimits,
    task: PageTask<Store, Page, Result>,
  ): Promise<Result> {
    return this.turn(wanted, options, (onPage) => onPage(options, task))
  }

  /**
   * For work that finds out only in its turn whether it needs a page, or that needs several:
   *
   *     await center.turn(storeId, { label: '송장 등록', priority: 'order' }, async (onPage) => {
   *       const rows = dispatchable(orders())
   *       return rows.length === 0 ? [] : onPage({ limitMs: 45_000, tooLong: '…' }, (page) => dispatch(page, rows))
   *     })
   *
   * It must not wait for other work on the same account, such as a new collection of its orders.
   */
  async turn<Result>(
    wanted: string | Store,
    { job, ...options }: CenterJob,
    work: (onPage: OnPage<Store, Page>, store: Store) => Promise<Result>,
  ): Promise<Result> {
    const { governor, session, center } = this.deps
    const store = typeof wanted === 'string' ? await center.storeOf(wanted) : wanted
    const slot = session.slots.get(store.storeId)
    // Don't wait for the lane when no request may follow.
    if (
      slot === undefined ||
      governor.skipLoggedOut(center.market, slot.slotId, job ?? options.label, store.storeId)
    ) {
      throw new LoggedOutError(center.market)
    }
    return this.hold(slot, options, () =>
      work((limits, task) => this.onPage(slot, store, { label: options.label, ...limits }, task), store),
    )
  }

  /**
   * Runs the work while it alone uses this account. Everything takes the lane first and then the account, or two jobs
   * could wait for each other forever.
   */
  hold<Result>(
    slot: AccountSlot,
    { label, priority, waitMs }: CenterJob,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const { governor, lock, center } = this.deps
    const { slotId } = slot
    const wholeWork = () => work().finally(() => center.leave?.(slot))
    return governor.run(
      center.market,
      governor.currentPriority() ?? priority,
      label,
      () => lock.run(slotId, wholeWork, waitMs),
      { needs: { kind: center.lockKind, slot: slotId } },
    )
  }

  /**
   * Runs work for one store of an account that the caller holds. Rejects with a `LoginStatusError` when the store can't
   * be used, and with an `OtherAccountError` when it has moved to another account.
   */
  async onPage<Result>(
    held: AccountSlot | undefined,
    store: Store,
    limits: PageLimits,
    task: PageTask<Store, Page, Result>,
  ): Promise<Result> {
    let begun = false
    const visit = (slot: AccountSlot) => {
      const work = (page: KeptPage) =>
        this.#workOn(page, slot, store, limits, (own, current) => {
          begun = !limits.readsOnly
          return task(own, current)
        })
      return limits.kept ? work(limits.kept) : (this.deps.pages ?? freshPages).use(slot, work)
    }
    const slot = await this.#loggedInSlot(store.storeId, held)
    try {
      return await visit(slot)
    } catch (error) {
      // The login, or the center's own session, may have ended since the last check.
      const { center, governor } = this.deps
      const isAboutLogin = error instanceof CodedError && error.cls === 'auth'
      if (begun || !isAboutLogin || limits.signal?.aborted || governor.cooldown(center.market)) throw error
      center.forgetLogin(slot)
      return visit(await this.#loggedInSlot(store.storeId, held))
    }
  }

  async #workOn<Result>(
    kept: KeptPage,
    slot: AccountSlot,
    store: Store,
    {
      label = '센터 작업',
      limitMs = Number.POSITIVE_INFINITY,
      tooLong = '센터 응답 시간 초과',
      signal,
    }: PageLimits,
    task: PageTask<Store, Page, Result>,
  ): Promise<Result> {
    const { governor, center, openPage } = this.deps
    let ready: WebPage | undefined
    const wholeWork = async () => {
      const page = await kept.open(slot, openPage, center)
      const own = await center.workFor(page, store, slot, label)
      ready = page
      const result = await task(own, store)
      center.worked?.(slot)
      return result
    }
    try {
      return await deadline(governor.clock, wholeWork, limitMs, tooLong, signal)
    } catch (error) {
      throw centerFailure(error)
    } finally {
      // A script that still runs would continue under the next store.
      if (ready === undefined || isStillWorking(ready)) kept.close()
    }
  }

  /** Check after taking the lock, because the login may have ended during the wait. */
  async #loggedInSlot(storeId: string, held: AccountSlot | undefined): Promise<AccountSlot> {
    const { session, center } = this.deps
    if (session.isLoginOpen(storeId)) throw new LoginOpenError()
    const { state, message } = await session.checkStatus(storeId)
    if (state !== 'logged-in') throw new LoginStatusError(center.market, state, message)
    if (session.isLoginOpen(storeId)) throw new LoginOpenError()
    const slot = session.slots.get(storeId)
    if (slot === undefined || slot.slotId !== held?.slotId) throw new OtherAccountError(center.market)
    return slot
  }
}

/** A login window for the account is open. */
export class LoginOpenError extends CodedError {
  constructor() {
    super('LOGIN_OPEN', '로그인 창이 열려 있습니다.', { cls: 'auth' })
  }
}

/** The account is not logged in, does not have the store, or could not be asked. */
export class LoginStatusError extends CodedError {
  constructor(
    market: MarketArea,
    readonly state: Exclude<LoginState, 'logged-in'>,
    /** The reason that the login check gave, if any. */
    readonly reason?: string,
  ) {
    const message = reason ?? new LoggedOutError(market).message
    super(state === 'logged-out' ? 'LOGGED_OUT' : 'LOGIN_STATUS', message, {
      cls: state === 'error' ? undefined : 'auth',
    })
  }
}

/** The login check has found the store on another account, which the caller hasn't locked. */
export class OtherAccountError extends LoggedOutError {}
