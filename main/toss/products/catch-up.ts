import { areTexts, isRecord } from '../../../shared/base/checks'
import { batches } from '../../../shared/base/lists'
import { HOUR } from '../../../shared/base/time'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import type { ServerNotification } from '../../../shared/notices/server-notification'
import type { OwnerclanItem } from '../../../shared/ownerclan/purchase-record'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import { isItemKey } from '../../../shared/products/seller-code'
import type { Store } from '../../../shared/stores/store-record'
import { isOurs, marketOf } from '../../../shared/stores/stores'
import {
  TOSS_CATALOG_PENDING_RESULT,
  TOSS_CATCH_UP_PENDING_RESULT,
  TOSS_CATCH_UP_TASK_PREFIX,
  TOSS_PAUSED_SINCE,
  TOSS_STOCK_PAUSED,
  TOSS_STOCK_PAUSED_RESULT,
} from '../../../shared/toss/pause'
import type { Clock } from '../../base/clock'
import { messageOf } from '../../base/errors'
import { addMissing, type KeptState, keepState } from '../../base/state-file'
import { classifyFollowUp } from '../../diagnostics/classify'
import { diag } from '../../diagnostics/diag'
import type { RegisteredProducts } from '../../market/products/catalog'
import type { AskedTask, TaskObstacle } from '../../market/products/product-edits'
import {
  changeSince,
  newsSince,
  noticeForStore,
  type SupplierChange,
} from '../../market/products/supplier-news'

/** Products of one store that are looked at in one step. */
const CATCH_UP_BATCH = 50
/** Products that the backend tells of at once. */
const CATCH_UP_CHUNK = 100
const MOST_ATTEMPTS = 3
const MOST_NAMED = 20
/**
 * So long other to-dos wait. Catching up may take a day, or wait for a registration, an inspection or the supplier, and
 * prices that are too low cost the seller money. The newest notice decides in any order.
 */
const LONGEST_HOLD_MS = HOUR

/** The most urgent come first: a large store takes hours. */
const URGENCIES: readonly SupplierChange[] = ['soldout', 'recheck', 'sync']

interface StoreState {
  startedAt: number
  /** The supplier's codes of the products that are still to be looked at. */
  queue: string[]
  /** How often the supplier could not tell of a product. */
  attempts: Record<string, number>
  /** The store never catches up again. */
  completedAt?: number
}

interface CatchUpDeps {
  clock: Pick<Clock, 'now' | 'after'>
  /** By the clock of the backend, a moment ago; 0 when it is unknown. */
  backendTime: () => number
  file: string
  /** `TOSS_STOCK_PAUSED` unless given. */
  isPaused?: boolean
  catalog: Pick<RegisteredProducts, 'isBuilt' | 'itemKeys'>
  /** The products of these codes that the backend's pool has. */
  productsByIds: (itemKeys: readonly string[]) => Promise<PreparedProduct[]>
  /** Asks the supplier anew. Undefined when it can't tell, or when the store has no account there. */
  ocItem: (store: Store, itemKey: string) => Promise<OwnerclanItem | undefined>
  /** Resolves when the to-dos of these notices had their turn. */
  dispatch: (notices: readonly ServerNotification[]) => Promise<unknown>
  /** Whether one of the to-dos whose ids begin so still waits. */
  isPending: (prefix: string) => boolean
  listStores: () => Promise<readonly Store[]>
  automationOwner: () => boolean
  /** Something works on the store's products, or a person logs it in. */
  isBusy: (storeId: string) => boolean
  isLoggedIn: (storeId: string) => Promise<boolean>
  /** Carries out what waits in the store. */
  runTasks: (storeId: string) => Promise<void>
}

/** Makes up in each store for what the supplier told while changes at Toss were stopped, a few products at a time. */
export class TossCatchUp {
  readonly #stores = new Map<string, StoreState>()
  /** Since when to-dos wait for each store. */
  readonly #heldSince = new Map<string, number>()
  readonly #kept: KeptState
  readonly #isPaused: boolean

  constructor(private readonly deps: CatchUpDeps) {
    this.#isPaused = deps.isPaused ?? TOSS_STOCK_PAUSED
    this.#kept = keepState({
      ...deps,
      parse: statesIn,
      take: (saved) => addMissing(this.#stores, saved),
      content: () => ({ version: 1, stores: Object.fromEntries(this.#stores) }),
    })
  }

  /** Why a to-do must wait in a store. What a person asks for never does. */
  readonly obstacle = (
    storeId: string,
    { taskId, manual, isSoldOut = false }: AskedTask,
  ): TaskObstacle | undefined => {
    if (manual) return undefined
    if (this.#isPaused) return { state: 'skipped', result: TOSS_STOCK_PAUSED_RESULT }
    if (!this.deps.catalog.isBuilt(storeId)) return { state: 'pending', result: TOSS_CATALOG_PENDING_RESULT }
    const isOwn = taskId.startsWith(TOSS_CATCH_UP_TASK_PREFIX)
    if (isOwn || isSoldOut || this.isCompleted(storeId) || this.#isHeldLong(storeId)) return undefined
    return { state: 'pending', result: TOSS_CATCH_UP_PENDING_RESULT }
  }

  #isHeldLong(storeId: string): boolean {
    const now = this.deps.clock.now()
    const since = this.#heldSince.get(storeId) ?? now
    this.#heldSince.set(storeId, since)
    return now - since >= LONGEST_HOLD_MS
  }

  isCompleted(storeId: string): boolean {
    return this.#stores.get(storeId)?.completedAt !== undefined
  }

  /** One step in each store that is not done yet. Rejects only when the list of stores can't be had. */
  readonly tick = async () => {
    const { automationOwner, catalog, listStores, isBusy, isLoggedIn, runTasks } = this.deps
    // To-dos are skipped for good during the pause, and a store that is done never catches up again.
    if (this.#isPaused) return
    // It may hold that a store is done.
    if (this.#kept.unread) return
    const isOpen = (store: Store) =>
      isOurs(store) &&
      marketOf(store) === 'toss' &&
      catalog.isBuilt(store.storeId) &&
      !this.isCompleted(store.storeId)
    for (const store of (await listStores()).filter(isOpen)) {
      const { storeId } = store
      if (!automationOwner()) return
      if (isBusy(storeId) || !(await isLoggedIn(storeId).catch(() => false)) || isBusy(storeId)) continue
      try {
        if (await this.#step(store)) await runTasks(storeId)
      } catch (error) {
        const text = '재개 확인을 진행하지 못했습니다(다음에 이어 감)'
        log(storeId, 'CATCH_UP_FAILED', `${text}: ${messageOf(error)}`, classifyFollowUp(error))
      }
    }
  }

  /** Returns whether the store is done now. */
  async #step(store: Store): Promise<boolean> {
    const { clock, isPending } = this.deps
    const { storeId } = store
    const state = this.#stores.get(storeId) ?? (await this.#select(storeId))
    if (state.queue.length > 0) await this.#process(store, state)
    // An old state of a product must not come after a newer notice.
    if (state.queue.length > 0 || isPending(`${TOSS_CATCH_UP_TASK_PREFIX}${storeId}:`)) return false
    state.completedAt = clock.now()
    this.#kept.trySave()
    log(storeId, 'CATCH_UP_DONE', '재개 확인 완료 — 이제 토스쇼핑 변경 알림을 처리합니다')
    return true
  }

  async #select(storeId: string): Promise<StoreState> {
    const { catalog, clock, productsByIds } = this.deps
    const itemKeys = (catalog.itemKeys(storeId) ?? []).filter(isItemKey)
    const found: Record<SupplierChange, string[]> = { soldout: [], sync: [], recheck: [] }
    for (const chunk of batches(itemKeys, CATCH_UP_CHUNK)) {
      const products = byCode(await productsByIds(chunk))
      for (const itemKey of chunk) {
        const kind = changeSince(products.get(itemKey), TOSS_PAUSED_SINCE)
        if (kind !== undefined) found[kind].push(itemKey)
      }
    }
    const queue = URGENCIES.flatMap((kind) => found[kind])
    const state: StoreState = { startedAt: clock.now(), queue, attempts: {} }
    this.#stores.set(storeId, state)
    this.#kept.trySave()
    const { soldout, sync, recheck } = found
    const parts = `품절 ${soldout.length}개 · 가격·옵션 확인 ${sync.length}개 · 오너클랜 재확인 ${recheck.length}개`
    log(storeId, 'CATCH_UP_SELECTED', `재개 확인 대상: 목록 ${itemKeys.length}개 중 ${parts}`)
    return state
  }

  /** The queue gets shorter when the to-dos of its products were taken over: the same ones may come twice. */
  async #process(store: Store, state: StoreState) {
    const { storeId } = store
    const { clock, backendTime, productsByIds, ocItem, dispatch } = this.deps
    const batch = state.queue.slice(0, CATCH_UP_BATCH)
    const products = byCode(await productsByIds(batch))
    const attempts = { ...state.attempts }
    const notices: ServerNotification[] = []
    const again: string[] = []
    const unresolved: string[] = []
    // Whatever the supplier tells from now on is newer, also where this clock is fast.
    const createdAt = Math.min(clock.now(), backendTime() || Number.POSITIVE_INFINITY)
    for (const itemKey of batch) {
      const news = await newsSince(TOSS_PAUSED_SINCE, products.get(itemKey), () => ocItem(store, itemKey))
      if (news === 'later') again.push(itemKey)
      else if (news === 'unknown') {
        attempts[itemKey] = (attempts[itemKey] ?? 0) + 1
        if (attempts[itemKey] < MOST_ATTEMPTS) again.push(itemKey)
        else unresolved.push(itemKey)
      } else if (news !== undefined) {
        // Within the store's run it is the same to-do.
        const notificationId = `${TOSS_CATCH_UP_TASK_PREFIX}${storeId}:${itemKey}:${state.startedAt}`
        const heading = { notificationId, createdAt, storeId, market: 'toss' } as const
        const title = `토스쇼핑 ${'soldOut' in news ? '품절' : '상품 동기화'}(재개 확인)`
        notices.push(noticeForStore({ ...heading, itemKey, title }, news))
      }
    }
    if (notices.length > 0) await dispatch(notices)
    state.queue = [...state.queue.slice(batch.length), ...again]
    state.attempts = attempts
    this.#kept.trySave()
    if (unresolved.length > 0) logUnresolved(storeId, unresolved)
    if (notices.length > 0) {
      const left = `남은 상품 ${state.queue.length}개`
      log(storeId, 'CATCH_UP_DISPATCHED', `재개 확인 작업 ${notices.length}개를 처리했습니다(${left})`)
    }
  }
}

const byCode = (products: readonly PreparedProduct[]) =>
  new Map(products.map((product) => [product.productId, product]))

function logUnresolved(storeId: string, itemKeys: readonly string[]) {
  const text = `서버 상태도 오너클랜 직접 조회도 얻지 못해 확인하지 못한 상품 ${itemKeys.length}개(센터에서 직접 확인 필요)`
  log(storeId, 'CATCH_UP_UNRESOLVED', `${text}: ${itemKeys.slice(0, MOST_NAMED).join(', ')}`, 'business')
}

/** With a class it is a failure. */
const log = (storeId: string, code: string, message: string, cls?: DiagLogInput['cls']) =>
  diag.log({
    level: cls ? 'warn' : 'info',
    area: 'toss',
    operation: 'stock-catch-up',
    code,
    message,
    storeId,
    cls,
  })

function statesIn(json: unknown): Map<string, StoreState> {
  const { version, stores } = isRecord(json) ? json : {}
  if (version !== 1 || !isRecord(stores)) throw new Error('not a catch-up')
  return new Map(
    Object.entries(stores).flatMap(([storeId, state]) => (isState(state) ? [[storeId, state] as const] : [])),
  )
}

const isState = (value: unknown): value is StoreState =>
  isRecord(value) && Number.isFinite(value.startedAt) && areTexts(value.queue) && isRecord(value.attempts)
