import type { CollectorStore } from '../../shared/stores/store-record'
import type { MarketplaceType } from '../../shared/market/marketplace'
import { CollectProgressTracker } from '../../shared/orders/collect-progress'
import type { OrderLine } from '../../shared/orders/order-line'
import type { OrdersSnapshot, StoreCollection, StoreCollectResult } from '../../shared/orders/snapshot'
import { HOUR, MINUTE } from '../../shared/base/time'
import { resolveCrossOrderHeuristics } from '../../shared/ownerclan/match'
import type { Clock } from '../base/clock'
import { messageOf } from '../base/errors'
import { Emitter, type Unsubscribe } from '../base/events'
import { classifyError } from '../diagnostics/classify'
import { diag } from '../diagnostics/diag'
import { CollectionRuns } from '../market/collection-runs'
import { storeCollectionFailed } from '../market/traffic/collection-schedule'
import { delayIn } from '../market/traffic/jitter'
import type { MarketGovernor } from '../market/traffic/market-governor'
import { STARTUP_DELAY } from '../market/traffic/market-limits'
import type { MarketOrders } from '../market/market-orders'
import { OrderBoard } from './order-board'
import type { OrderSupplier } from './supplier'

const REFRESH_WAIT_MS = MINUTE

interface OrderCollectorDeps {
  clock: Clock
  governor: Pick<MarketGovernor, 'detached' | 'withPriority'>
  random?: () => number
  /** Reads the current stores from the backend. */
  listStores: () => Promise<readonly CollectorStore[]>
  markets: Record<MarketplaceType, MarketOrders>
  supplier: OrderSupplier
  /** Adds what is known of the actions on a line. */
  mark?: (line: OrderLine) => void
  /** Sends the snapshot to the page. */
  publish: (snapshot: OrdersSnapshot) => void
}

/** Called after each collection. `previous` is missing for the first one. */
export type CollectedListener = (previous: OrdersSnapshot | undefined, snapshot: OrdersSnapshot) => void

/**
 * Collects the orders of all stores, one store after another: every hour on the computer that does the automatic work,
 * and on any computer on request. Requests during a run are served by one more run after it.
 */
export class OrderCollector {
  readonly #board: OrderBoard
  readonly #progress = new CollectProgressTracker()
  readonly #runs: CollectionRuns
  readonly #collected = new Emitter<{ previous: OrdersSnapshot | undefined; snapshot: OrdersSnapshot }>()
  /** Callbacks of callers that wait for a store's next result. */
  readonly #waiting = new Set<(row: StoreCollection | undefined) => void>()
  readonly #removedStores = new Set<string>()
  #previous: OrdersSnapshot | undefined

  constructor(private readonly deps: OrderCollectorDeps) {
    const { clock, governor, random } = deps
    this.#board = new OrderBoard(deps)
    this.#runs = new CollectionRuns({
      clock,
      governor,
      priority: 'order',
      intervalMs: HOUR,
      startDelay: () => delayIn(STARTUP_DELAY.orders, random),
      collect: (asked, signal) => this.#collect(asked, signal),
      failedStores: () =>
        this.#board.current.stores.filter(storeCollectionFailed).map(({ storeId }) => storeId),
      show: ({ retryAt, ...state }) => {
        const begins = state.running && !this.#progress.running
        this.#board.publish({
          ...state,
          stores: this.#rowsWithRetry(retryAt),
          ...(begins && { progress: undefined }),
        })
      },
    })
  }

  start() {
    this.#runs.start()
  }

  stop() {
    this.#runs.stop()
    this.#progress.reset()
    this.#previous = undefined
    this.#board.reset()
    this.#tellWaiting(undefined)
  }

  /** Sets whether this computer collects by itself. A run that is under way continues. */
  setAuto(auto: boolean) {
    this.#runs.setAuto(auto)
  }

  readonly isRunning = (): boolean => this.#runs.running

  readonly refreshOrders = () => void this.#runs.refresh()

  readonly refreshOrdersAfterWake = (delayMs: number) => this.#runs.refreshAfterWake(delayMs)

  readonly refreshStoreOrders = (storeIds: readonly string[]) => {
    if (storeIds.length > 0) void this.#runs.refresh(...storeIds)
  }

  /**
   * Collects the store after something was changed there, and returns whether that succeeded. Never call it while
   * holding the marketplace's lane or the store's account, because the collection needs both.
   */
  readonly refreshStoreOrdersAndWait = async (
    storeId: string,
    timeoutMs = REFRESH_WAIT_MS,
  ): Promise<boolean> => {
    if (this.#runs.signal === undefined || this.#removedStores.has(storeId)) return false
    // A run that is under way may have read the store before the change, so its result must not count.
    this.#board.outdate(storeId)
    const read = new Promise<boolean>((resolve) => {
      const settle = (well: boolean) => {
        cancel()
        this.#waiting.delete(hear)
        resolve(well)
      }
      const hear = (row: StoreCollection | undefined) => {
        if (row === undefined || row.storeId === storeId) settle(row?.state === 'ok')
      }
      const cancel = this.deps.clock.after(timeoutMs, () => settle(false))
      this.#waiting.add(hear)
    })
    this.refreshStoreOrders([storeId])
    return read
  }

  readonly clearStoreOrders = (storeId: string, removeStore = false) => {
    for (const market of Object.values(this.deps.markets)) market.forget?.(storeId)
    if (removeStore) this.#removedStores.add(storeId)
    this.#board.clearStore(storeId, removeStore)
    this.#tellWaiting({ storeId, title: '', state: 'logged-out' })
  }

  readonly publishConfirmedOrders = (storeId: string, productOrderNos: readonly string[]) => {
    for (const market of Object.values(this.deps.markets)) market.confirmed?.(storeId, productOrderNos)
    this.#board.confirm(storeId, productOrderNos)
  }

  readonly publishOwnerclanOrderState = () => this.#board.layOver()

  /** Returns the snapshot itself, not a copy: other services add their marks to its lines and publish them. */
  readonly getOrdersSnapshot = (): OrdersSnapshot => this.#board.current

  readonly getOrderSheet = (storeId: string, orderNo: string) => this.#board.sheet(storeId, orderNo)

  readonly onCollected = (listener: CollectedListener): Unsubscribe =>
    this.#collected.on(({ previous, snapshot }) => {
      try {
        listener(previous, snapshot)
      } catch (error) {
        this.#log('LISTENER_FAILED', '수집 알림 처리 실패', error)
      }
    })

  async #collect(asked: ReadonlySet<string> | undefined, signal: AbortSignal): Promise<boolean> {
    this.#progress.reset()
    try {
      await this.#collectStores(signal, asked)
      return true
    } catch (error) {
      if (signal.aborted) return false
      const message = `주문 수집 실패: ${messageOf(error, '원인 미상')}`
      this.#log('COLLECT_FAILED', message, error)
      this.#board.change({ progress: this.#progress.finish(this.deps.clock.now()) })
      this.#board.fail('스토어 목록을 가져오지 못했습니다.')
      this.#tellWaiting(undefined)
      return false
    }
  }

  /** Rejects when the run is stopped, or when something fails that concerns more than one store. */
  async #collectStores(signal: AbortSignal, asked: ReadonlySet<string> | undefined) {
    const { clock, listStores, markets, supplier } = this.deps
    const listed = await listStores()
    signal.throwIfAborted()
    if (!asked) this.#board.keepOnly(new Set(listed.map(({ storeId }) => storeId)))
    const groups = this.#groupsOf(
      listed.filter(({ storeId }) => !this.#removedStores.has(storeId) && (asked?.has(storeId) ?? true)),
    )
    const stores = groups.flat()
    const revisions = new Map(stores.map(({ storeId }) => [storeId, this.#board.revision(storeId)]))
    const isCurrent = ({ store: { storeId } }: StoreCollectResult) =>
      this.#board.revision(storeId) === revisions.get(storeId)

    const collected: StoreCollectResult[] = []
    const started = ({ storeId }: CollectorStore) => {
      if (!signal.aborted && this.#progress.collecting(storeId, clock.now())) this.#publishProgress()
    }
    const finished = (result: StoreCollectResult) => {
      if (signal.aborted) return
      const { storeId, state } = result.store
      this.#progress.result(storeId, state, result.orders.length, clock.now())
      if (isCurrent(result)) {
        collected.push(result)
        this.#accept(result, false)
      }
      this.#publishProgress()
    }
    this.#progress.begin(stores, !asked, clock.now())
    for (const group of groups) {
      const [first] = group
      if (first === undefined) continue
      // Show the store as being collected while it still waits for the marketplace.
      started(first)
      // oxlint-disable-next-line no-await-in-loop -- one after another
      await markets[first.marketplaceType].collectSlotStores(group, { signal, started, finished })
      signal.throwIfAborted()
    }

    if (this.#progress.ownerclan()) this.#publishProgress()
    await supplier.enrich(listed, collected, signal)
    signal.throwIfAborted()
    this.#compareWithOthers(collected)
    for (const result of collected) if (isCurrent(result)) this.#accept(result, true)
    const now = clock.now()
    this.#board.change({ running: false, collectedAt: now, progress: this.#progress.finish(now) })
    this.#tellCollected()
  }

  #groupsOf(stores: readonly CollectorStore[]): CollectorStore[][] {
    const groups = new Map<string, CollectorStore[]>()
    for (const store of stores) {
      const { marketplaceType } = store
      const name = `${marketplaceType}:${this.deps.markets[marketplaceType].groupOf(store)}`
      groups.set(name, [...(groups.get(name) ?? []), store])
    }
    return [...groups.values()]
  }

  /** The supplier's side has compared only what was read now. A purchase may also match an order of another store. */
  #compareWithOthers(collected: readonly StoreCollectResult[]) {
    const read = new Set(collected.map(({ store }) => store.storeId))
    const others = this.#board.current.orders.filter(({ storeId }) => !read.has(storeId))
    resolveCrossOrderHeuristics([
      ...collected.flatMap(({ orders }) => orders),
      ...others.map((line) => ({ ...line })),
    ])
  }

  #accept(result: StoreCollectResult, isSupplied: boolean) {
    this.#board.accept(result, isSupplied)
    this.#tellWaiting(result.store)
  }

  /** `undefined` means that no store will be read now. */
  #tellWaiting(row: StoreCollection | undefined) {
    for (const hear of this.#waiting) hear(row)
  }

  #publishProgress() {
    this.#board.publish({ progress: this.#progress.view(this.deps.clock.now()) })
  }

  #tellCollected() {
    const snapshot = this.#board.current
    this.#collected.emit({ previous: this.#previous, snapshot })
    this.#previous = snapshot
  }

  #rowsWithRetry(retryAt: number | undefined): StoreCollection[] {
    return this.#board.current.stores.map((row) => {
      const due = storeCollectionFailed(row) ? retryAt : undefined
      return row.retryAt === due ? row : { ...row, retryAt: due }
    })
  }

  #log(code: string, message: string, error: unknown) {
    const cls = classifyError(error)
    diag.log({ level: 'warn', area: 'smartstore', operation: 'order-collect', code, message, cls })
  }
}
