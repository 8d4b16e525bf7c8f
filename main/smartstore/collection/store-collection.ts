import type { WebPage } from '../../../platform/shell'
import type { FailureClass } from '../../../shared/base/failure-class'
import type { CollectorStore } from '../../../shared/stores/store-record'
import type { StoreCollectionState, StoreCollectResult } from '../../../shared/orders/snapshot'
import type { OrderPageResult } from '../../../in-page/order-page'
import type { Clock } from '../../base/clock'
import { messageOf } from '../../base/errors'
import { logCheckUnavailable } from '../../diagnostics/center-self-check'
import { classifyFollowUp } from '../../diagnostics/classify'
import { diag } from '../../diagnostics/diag'
import type { CollectionRun, MarketOrders, ProductNumbersCache } from '../../market/market-orders'
import { governor, LoggedOutError } from '../../market/market-governor'
import type { AccountSlot, MarketSessionApi } from '../../market/market-session'
import { type CenterAccess, holdSlot } from '../center/center-access'
import { CenterRequestError, centerCall } from '../center/center-call'
import { collectionPage } from './collector-context'
import { classifyPageMessage, orderScript, productNumbers } from './order-page'
import { normalize } from './order-lines'

type CenterPages = Pick<CenterAccess, 'openPage' | 'enter' | 'enterAgain'>

interface SmartstoreOrdersDeps {
  clock: Pick<Clock, 'now'>
  session: Pick<MarketSessionApi, 'slots' | 'checkStatus' | 'isLoginOpen'> & {
    invalidateLoginChecks: () => void
  }
  center: CenterPages
  /** Looks once a day whether the center still holds what we rely on. */
  selfCheck: (page: WebPage) => Promise<void>
  productNumbers: ProductNumbersCache
}

interface Outcome {
  state: StoreCollectionState
  message?: string
  cls?: FailureClass
  /** What was read, and whether the numbers of products belonged to it. */
  read?: { page: OrderPageResult; numbersDue: boolean }
}

const LOGIN_OPEN: Outcome = { state: 'skipped', message: '로그인 창이 열려 있습니다.' }
const STOPPED: Outcome = { state: 'skipped', message: '수집이 중지되었습니다.' }
const MOVED: Outcome = { state: 'error', message: '스마트스토어에 연결할 수 없습니다.', cls: 'auth' }

/** Reads the orders of SmartStore stores. The stores of one account share one visit to the center and one page. */
export class SmartstoreOrders implements MarketOrders {
  constructor(private readonly deps: SmartstoreOrdersDeps) {}

  groupOf({ storeId }: CollectorStore): string {
    return this.deps.session.slots.get(storeId)?.slotId ?? `unmapped:${storeId}`
  }

  async collectSlotStores(stores: readonly CollectorStore[], run: CollectionRun) {
    // Somebody may log the account in anew meanwhile. Its other stores are then read in that login.
    for (const store of await this.#visit(stores, run)) {
      // oxlint-disable-next-line no-await-in-loop -- one after another
      for (const still of await this.#visit([store], run)) run.finished(this.#result(still, MOVED))
    }
  }

  /** Answers the stores that were found on another account, whose turn this is not. */
  async #visit(stores: readonly CollectorStore[], run: CollectionRun): Promise<CollectorStore[]> {
    const slot = stores[0] && this.deps.session.slots.get(stores[0].storeId)
    // Without an account no request can follow.
    if (slot === undefined) return this.#collectEach(stores, run)
    const job = { label: '주문 수집', priority: 'order', waitMs: Number.POSITIVE_INFINITY } as const
    return holdSlot(slot, job, () => this.#collectEach(stores, run, slot))
  }

  async #collectEach(stores: readonly CollectorStore[], run: CollectionRun, slot?: AccountSlot) {
    const visit = new CenterVisit(this.deps.center, run.signal, slot)
    const moved: CollectorStore[] = []
    try {
      for (const store of stores) {
        if (run.signal.aborted) break
        run.started(store)
        // oxlint-disable-next-line no-await-in-loop -- the account works for one store at a time
        const outcome = await this.#collectStore(store, visit, run.signal)
        if (outcome === MOVED) moved.push(store)
        else run.finished(this.#result(store, outcome))
      }
    } finally {
      visit.end()
    }
    return moved
  }

  async #collectStore(
    store: CollectorStore,
    visit: CenterVisit,
    signal: AbortSignal,
    renewed = false,
  ): Promise<Outcome> {
    const { session } = this.deps
    if (session.isLoginOpen(store.storeId)) return LOGIN_OPEN
    const { state, message } = await session.checkStatus(store.storeId)
    if (signal.aborted) return STOPPED
    if (state !== 'logged-in') return { state, message }
    if (session.isLoginOpen(store.storeId)) return LOGIN_OPEN
    // The check has found the store on another account, which is not ours to use now.
    const { slot } = visit
    if (slot === undefined || slot.slotId !== this.groupOf(store)) return MOVED
    try {
      return await this.#read(store, await visit.page(slot))
    } catch (error) {
      // Whatever still runs in the page would choose its own store under the next one.
      visit.end()
      if (signal.aborted) return STOPPED
      if (error instanceof LoggedOutError) {
        // The center's own session may have ended since the last check: a new one renews it, if the login still stands.
        if (!renewed) {
          session.invalidateLoginChecks()
          return this.#collectStore(store, visit, signal, true)
        }
        governor.markLoggedOut('smartstore', slot.slotId)
        return { state: 'logged-out' }
      }
      const reason = messageOf(error, '주문 수집 실패')
      const cls = error instanceof CenterRequestError ? classifyPageMessage(reason) : classifyFollowUp(error)
      return { state: 'error', message: reason, cls }
    }
  }

  async #read({ storeId, accountId }: CollectorStore, page: WebPage): Promise<Outcome> {
    const { clock, productNumbers: numbers, selfCheck } = this.deps
    const numbersDue = numbers.due(storeId)
    const reading = await centerCall(page, storeId, orderScript(clock.now(), accountId, numbersDue), {
      limitMs: 45_000,
      tooLong: '주문 수집 시간 초과 (45초)',
      failed: '주문 조회 실패',
    })
    if ('refusal' in reading) {
      const { code, message } = reading.refusal
      const state = code === 'WRONG_ACCOUNT' ? 'wrong-account' : 'error'
      return { state, message, cls: classifyPageMessage(message) }
    }
    try {
      await selfCheck(page)
    } catch (error) {
      // The orders are read; the check stays due. A page that it hangs in ends.
      page.destroy()
      logCheckUnavailable(error)
    }
    return { state: 'ok', read: { page: reading, numbersDue } }
  }

  #result(store: CollectorStore, { state, message, cls, read }: Outcome): StoreCollectResult {
    const { storeId, title } = store
    diag.log({
      level: state === 'error' ? 'warn' : 'info',
      area: 'smartstore',
      operation: 'order-collect',
      code: read ? 'SUCCESS' : `COLLECT_${state.toUpperCase()}`,
      message: read ? '주문 수집 완료' : '주문 수집 상태 변경',
      storeId,
      cls,
    })
    const numbers = this.deps.productNumbers.carry(
      storeId,
      read?.numbersDue ? productNumbers(storeId, read.page) : undefined,
    )
    const collectedAt = this.deps.clock.now()
    const row = { storeId, title, state, message, collectedAt, counts: read?.page.counts, ...numbers }
    return read ? { store: row, ...normalize(store, read.page) } : { store: row, orders: [] }
  }
}

/** The page in which the stores of one account are read. It is opened for the first store that gets so far. */
class CenterVisit {
  #page: WebPage | undefined

  constructor(
    private readonly center: CenterPages,
    private readonly signal: AbortSignal,
    readonly slot: AccountSlot | undefined,
  ) {}

  async page(slot: AccountSlot): Promise<WebPage> {
    if (this.#page && !this.#page.isDestroyed()) {
      await this.center.enterAgain(this.#page, collectionPage())
      return this.#page
    }
    const page = await this.center.openPage(slot)
    this.#page = page
    const { signal } = this
    const stop = () => page.destroy()
    signal.addEventListener('abort', stop)
    page.onDestroyed(() => signal.removeEventListener('abort', stop))
    if (signal.aborted) stop()
    await this.center.enter(page, collectionPage())
    return page
  }

  end() {
    this.#page?.destroy()
  }
}
