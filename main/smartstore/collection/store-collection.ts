import type { WebPage } from '../../../platform/shell'
import type { FailureClass } from '../../../shared/base/failure-class'
import type { CollectorStore } from '../../../shared/stores/store-record'
import type { StoreCollectionState, StoreCollectResult } from '../../../shared/orders/snapshot'
import type { OrderPageResult } from '../../../in-page/order-page'
import type { Clock } from '../../base/clock'
import { logCheckUnavailable } from '../../diagnostics/center-self-check'
import { diag } from '../../diagnostics/diag'
import { OtherAccountError, type PageLimits } from '../../market/center/center-work'
import { KeptPage } from '../../market/center/kept-page'
import { LoggedOutError, type MarketGovernor } from '../../market/traffic/market-governor'
import type { CollectionRun, MarketOrders, ProductNumbersCache } from '../../market/market-orders'
import type { AccountSlot, MarketSessionApi } from '../../market/market-session'
import { failedReading, STOPPED } from '../../market/store-orders'
import { ChannelError } from '../center/center-channel'
import { type CenterPage, CenterRequestError, RenewedSessionError } from '../center/center-page'
import type { SmartstoreCenter } from '../center/smartstore-center'
import { classifyPageMessage, orderScript, productNumbers } from './order-page'
import { normalize } from './order-lines'

export interface SmartstoreOrdersDeps {
  clock: Pick<Clock, 'now'>
  governor: Pick<MarketGovernor, 'markLoggedOut'>
  session: Pick<MarketSessionApi, 'slots'>
  center: Pick<SmartstoreCenter, 'hold' | 'onPage'>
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

/** The account that the stores are read in, and the page that they share. */
interface Visit {
  slot: AccountSlot | undefined
  limits: PageLimits
}

const UNREACHED: Outcome = { state: 'error', message: '스마트스토어에 연결할 수 없습니다.', cls: 'auth' }
/** The store was found on another account, whose turn it is not. A record of its own, by which that is told apart. */
const MOVED = { ...UNREACHED }

/** Reads the orders of SmartStore stores. The stores of one account share one visit to the center and one page. */
export class SmartstoreOrders implements MarketOrders {
  constructor(private readonly deps: SmartstoreOrdersDeps) {}

  groupOf({ storeId }: CollectorStore): string {
    return this.deps.session.slots.get(storeId)?.slotId ?? `unmapped:${storeId}`
  }

  async collectSlotStores(stores: readonly CollectorStore[], run: CollectionRun) {
    // A person may log the account in again meanwhile, which moves its stores to a new slot. Read those there.
    for (const store of await this.#visit(stores, run)) {
      // oxlint-disable-next-line no-await-in-loop -- one after another
      for (const still of await this.#visit([store], run)) run.finished(this.#result(still, MOVED))
    }
  }

  /** Returns the stores that have moved to another account. */
  async #visit(stores: readonly CollectorStore[], run: CollectionRun): Promise<CollectorStore[]> {
    const slot = stores[0] && this.deps.session.slots.get(stores[0].storeId)
    // Without an account no request is sent, so don't wait for the lane.
    if (slot === undefined) return this.#collectEach(stores, run)
    const job = { label: '주문 수집', priority: 'order', waitMs: Number.POSITIVE_INFINITY } as const
    return this.deps.center.hold(slot, job, () => this.#collectEach(stores, run, slot))
  }

  async #collectEach(stores: readonly CollectorStore[], run: CollectionRun, slot?: AccountSlot) {
    const { signal } = run
    const kept = new KeptPage()
    const moved: CollectorStore[] = []
    try {
      for (const store of stores) {
        if (signal.aborted) break
        run.started(store)
        // oxlint-disable-next-line no-await-in-loop -- the account works for one store at a time
        const outcome = await this.#collectStore(store, { slot, limits: { kept, signal } })
        if (outcome === MOVED) moved.push(store)
        else run.finished(this.#result(store, outcome))
      }
    } finally {
      kept.end()
    }
    return moved
  }

  async #collectStore(store: CollectorStore, { slot, limits }: Visit): Promise<Outcome> {
    const { governor, center } = this.deps
    try {
      return await center.onPage(slot, store, { ...limits, readsOnly: true }, (page) => this.#read(page))
    } catch (error) {
      if (limits.signal?.aborted) return STOPPED
      if (error instanceof OtherAccountError) return MOVED
      if (error instanceof LoggedOutError) {
        if (error instanceof RenewedSessionError) return UNREACHED
        if (slot !== undefined) governor.markLoggedOut('smartstore', slot.slotId)
        return { state: 'logged-out' }
      }
      const failed = failedReading(error)
      if (!(error instanceof ChannelError || error instanceof CenterRequestError)) return failed
      const cls = classifyPageMessage(error.message)
      return { ...failed, state: error.code === 'WRONG_ACCOUNT' ? 'wrong-account' : 'error', cls }
    }
  }

  async #read(center: CenterPage): Promise<Outcome> {
    const { clock, productNumbers: numbers, selfCheck } = this.deps
    const numbersDue = numbers.due(center.store.storeId)
    const page = await center.centerCall(orderScript(clock.now(), numbersDue), {
      limitMs: 45_000,
      tooLong: '주문 수집 시간 초과 (45초)',
      failed: '주문 조회 실패',
    })
    await center.assertOwnStore()
    // A failed check must not cost the orders. It is tried again next time.
    await selfCheck(center.page).catch(logCheckUnavailable)
    return { state: 'ok', read: { page, numbersDue } }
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
