import { setImmediate as nextTurn } from 'node:timers/promises'
import { type MarketplaceType, marketplaces } from '../../shared/market/marketplace'
import { NOT_IN_CENTER } from '../../shared/notices/attention'
import { recordOf } from '../../shared/base/checks'
import type { ProductRow } from '../../shared/products/center-product'
import type { Store } from '../../shared/stores/store-record'
import { marketOf } from '../../shared/stores/stores'
import type { LocalTask, TaskStoreResult } from '../../shared/tasks/task-record'
import type { Clock } from '../base/clock'
import { codeOf, messageOf } from '../base/errors'
import { classifyFollowUp } from '../diagnostics/classify'
import { diag } from '../diagnostics/diag'
import { isLoginLost } from '../market/center/lost-login'
import type { RegisteredProducts } from '../market/products/catalog'
import { countFailure, isResting, titleOf } from './failures'
import type { TaskHandler, TaskRun } from './handler'
import { isOvertaken, replacesSync, resolveOlder, SUPERSEDED } from './older-tasks'
import { productSyncHandler } from './product-sync'
import { LOGIN_WAIT_RESULT } from './store-steps'
import type { TaskBook } from './task-book'
import type { TaskCenter } from './task-center'
import { dropSnapshot } from './task-file'
import {
  dropStoreResult,
  handlerOf,
  isPendingIn,
  isWaitingIn,
  setStoreResult,
  storeResult,
} from './task-types'

const HELD = '센터 화면 변경 감지로 자동 처리를 멈추었습니다'

/** The state of a to-do is the first of these that one of its stores has. */
const WEIGHTIEST = ['pending', 'manual', 'done'] as const

export interface TaskBatchDeps {
  clock: Pick<Clock, 'now'>
  book: TaskBook
  center: TaskCenter
  /** Whether the store is logged in at its marketplace. */
  loggedIn: (storeId: string) => Promise<boolean>
  /** The same, but asks the marketplace anew. */
  isStillLoggedIn: (storeId: string) => Promise<boolean>
  catalog: Pick<RegisteredProducts, 'isAbsent' | 'lookup' | 'removeKey'>
}

/** A to-do with the stores that it is for. */
export interface PlannedTask {
  task: LocalTask
  itemKey: string
  targets: readonly Store[]
}

/** Thousands of to-dos may need no request at all. The page must be answered between them. */
export const breather = async (index: number): Promise<unknown> => index % 50 === 49 && nextTurn()

/** One to-do whose turn it is. */
interface Turn {
  task: LocalTask
  itemKey: string
  handler: TaskHandler
}

/**
 * Carries out to-dos one after another. What it learns of the stores serves all of them: each is asked once whether it is
 * logged in, and once for all products.
 */
export class TaskBatch {
  readonly #logins = new Map<string, Promise<boolean>>()
  /** Why a marketplace is left alone for now. */
  readonly #pauses = new Map<MarketplaceType, string>()
  /** What each store's center has found for the codes of the whole batch. Each answer serves one to-do. */
  readonly #found = new Map<string, Map<string, readonly ProductRow[]>>()
  /** To-dos whose product no store has, as with most notices. Nothing of them need be kept. */
  readonly concerningNobody: LocalTask[] = []

  constructor(private readonly deps: TaskBatchDeps) {}

  /** Asks each center once for all products that the batch is about. */
  async prefetch(planned: readonly PlannedTask[]) {
    const { center } = this.deps
    const wanted = new Map<Store, Set<string>>()
    for (const [index, { task, itemKey, targets }] of planned.entries()) {
      // oxlint-disable-next-line no-await-in-loop
      await breather(index)
      for (const store of targets) {
        const isNeeded =
          this.#isDueIn(task, store) &&
          !isHeld(store) &&
          !isForOtherMarket(task, store) &&
          !this.#lacks(store, task, itemKey) &&
          center.obstacle(store.storeId, task) === undefined
        if (isNeeded) wanted.set(store, (wanted.get(store) ?? new Set()).add(itemKey))
      }
    }
    for (const [store, itemKeys] of wanted) {
      // oxlint-disable-next-line no-await-in-loop -- one store after another
      await this.#ask(store, [...itemKeys])
    }
  }

  async #ask(store: Store, itemKeys: readonly string[]) {
    const { storeId } = store
    const { center } = this.deps
    if (this.#pauses.has(marketOf(store))) return
    const isOpen = await this.#isLoggedIn(storeId).catch(() => false)
    if (!isOpen || center.busy(storeId) !== undefined) return
    try {
      const rows = await center.findMany(storeId, itemKeys)
      this.#found.set(storeId, new Map(itemKeys.map((itemKey) => [itemKey, rows.get(itemKey) ?? []])))
    } catch (error) {
      if ((await this.#waitAfter(error, store)) !== undefined) return
      diag.log({
        level: 'warn',
        area: areaOf(store),
        operation: 'product-stock',
        code: 'PREFETCH_FAILED',
        message: `센터 묶음 검색에 실패해 상품별로 조회합니다: ${messageOf(error)}`,
        storeId,
        cls: classifyFollowUp(error),
      })
    }
  }

  async execute({ task, itemKey, targets }: PlannedTask) {
    const { book, clock } = this.deps
    if (this.#concernsNobody(task, itemKey, targets)) {
      this.concerningNobody.push(task)
      return
    }
    const isBroadcast = !task.notification.storeId
    const working = targets.filter((store) => !isHeld(store))
    const isPartlyHeld = working.length < targets.length
    if (isPartlyHeld && working.length === 0) {
      task.result = HELD
      return
    }
    if (targets.length === 0) {
      task.state = isBroadcast ? 'skipped' : 'pending'
      task.result = isBroadcast ? '운영 중인 스토어가 없습니다' : LOGIN_WAIT_RESULT
      return
    }

    const turn = { task, itemKey, handler: this.#handlerFor(task, itemKey) }
    const isNamed = isBroadcast && working.length > 1
    const failure = await this.#workThrough(turn, working)
    if (failure !== undefined) {
      countFailure(task, { ...failure, now: clock.now(), itemKey, isNamed })
      return
    }
    // In the stores where it has failed it still waits for its time.
    if (isResting(task, clock.now()) && working.some(({ storeId }) => isPendingIn(task, storeId))) return
    delete task.retryAt
    const results = working.map((store) => ({ store, entry: storeResult(task, store.storeId) }))
    const concerned = results.filter(({ entry }) => !isNotInCenter(entry))
    if (concerned.length === 0 && !isPartlyHeld) {
      this.concerningNobody.push(task)
      return
    }
    const lines = (isBroadcast ? concerned : results).map(
      ({ store, entry }) => `${isNamed ? `${titleOf(store)}: ` : ''}${entry?.result ?? ''}`,
    )
    const states = new Set(results.map(({ entry }) => entry?.state))
    task.state = isPartlyHeld ? 'pending' : (WEIGHTIEST.find((state) => states.has(state)) ?? 'skipped')
    task.result = lines.join('\n') || '운영 스토어 센터에 이 상품이 없습니다'
    if (isPartlyHeld) task.result += `\n${HELD}`
    // Sold-out options alone say nothing about the rest of the product.
    if (task.notification.type !== 'option.soldout' || turn.handler === productSyncHandler) {
      const storeIds = working.map(({ storeId }) => storeId)
      resolveOlder(task, storeIds, book.about(itemKey))
    }
    if (task.state !== 'pending') dropSnapshot(task)
  }

  #handlerFor(task: LocalTask, itemKey: string): TaskHandler {
    if (replacesSync(task, this.deps.book.about(itemKey))) return productSyncHandler
    const handler = handlerOf(task.notification)
    if (handler === undefined) throw new Error(`No handler for ${task.notification.type}`)
    return handler
  }

  /** Goes on with the other stores after a failure, and returns the first. */
  async #workThrough(turn: Turn, stores: readonly Store[]) {
    const { task } = turn
    const failures: { error: unknown; store: Store }[] = []
    for (const store of stores) {
      const { storeId } = store
      if (!this.#isDueIn(task, store)) continue
      try {
        // oxlint-disable-next-line no-await-in-loop -- one store after another
        setStoreResult(task, storeId, await this.#handle(turn, store))
      } catch (error) {
        // oxlint-disable-next-line no-await-in-loop
        const wait = await this.#waitAfter(error, store)
        if (wait !== undefined) setStoreResult(task, storeId, { state: 'pending', result: wait })
        else {
          dropStoreResult(task, storeId)
          failures.push({ error, store })
        }
      }
    }
    return failures[0]
  }

  #isDueIn(task: LocalTask, { storeId }: Store): boolean {
    return isResting(task, this.deps.clock.now()) ? isWaitingIn(task, storeId) : isPendingIn(task, storeId)
  }

  /** Returns why the store's to-dos must wait after this failure. Undefined when only this one is concerned. */
  async #waitAfter(failure: unknown, store: Store): Promise<string | undefined> {
    const { storeId } = store
    if (codeOf(failure) === 'MARKET_COOLDOWN') {
      this.#pauses.set(marketOf(store), messageOf(failure))
      return messageOf(failure)
    }
    if (!(await isLoginLost(failure, () => this.deps.isStillLoggedIn(storeId)))) return undefined
    this.#logins.set(storeId, Promise.resolve(false))
    return LOGIN_WAIT_RESULT
  }

  async #handle({ task, itemKey, handler }: Turn, store: Store): Promise<TaskStoreResult> {
    const { storeId } = store
    const { book, center, clock } = this.deps
    if (this.#lacks(store, task, itemKey)) return { state: 'skipped', result: NOT_IN_CENTER }
    const obstacle = center.obstacle(storeId, task)
    if (obstacle !== undefined) return obstacle
    if (isOvertaken(task, storeId, book.about(itemKey))) return SUPERSEDED
    const pause = this.#pauses.get(marketOf(store))
    if (pause !== undefined) return { state: 'pending', result: pause }
    const run: TaskRun = {
      notification: task.notification,
      store,
      market: marketOf(store),
      center,
      now: clock.now(),
      loggedIn: () => this.#isLoggedIn(storeId),
      busy: () => {
        const reason = center.busy(storeId)
        // Whatever works there may change what was found.
        if (reason !== undefined) this.#found.delete(storeId)
        return reason
      },
      find: (key) => this.#find(storeId, key),
    }
    return handler.run(run)
  }

  /** Most notices are about products that none of the stores has. That is seen at once. */
  #concernsNobody(task: LocalTask, itemKey: string, targets: readonly Store[]): boolean {
    const isCertain = (store: Store) => !isHeld(store) && this.#lacks(store, task, itemKey)
    return task.stores === undefined && targets.length > 0 && targets.every(isCertain)
  }

  #lacks(store: Store, task: LocalTask, itemKey: string): boolean {
    return !isForOtherMarket(task, store) && this.deps.catalog.isAbsent(store.storeId, itemKey)
  }

  async #find(storeId: string, itemKey: string): Promise<readonly ProductRow[]> {
    const { center, catalog } = this.deps
    const found = this.#found.get(storeId)
    const rows = found?.get(itemKey) ?? (await center.find(storeId, itemKey))
    found?.delete(itemKey)
    // Later notices about it need not ask the center any more.
    const isListed = rows.length === 0 && Array.isArray(catalog.lookup(storeId, itemKey))
    if (isListed) catalog.removeKey(storeId, itemKey)
    return rows
  }

  #isLoggedIn(storeId: string): Promise<boolean> {
    const known = this.#logins.get(storeId) ?? this.deps.loggedIn(storeId)
    this.#logins.set(storeId, known)
    return known
  }
}

const areaOf = (store: Store) => marketplaces[marketOf(store)].area

/** The store's center has changed, and is left alone until a person has looked. */
const isHeld = (store: Store) => diag.blocked(areaOf(store), 'product-stock')

/** A notice to one store may name another marketplace than the store has. Its handler tells the seller. */
function isForOtherMarket({ notification: { storeId, payload } }: LocalTask, store: Store): boolean {
  const { market } = recordOf(payload)
  return Boolean(storeId) && market !== undefined && market !== marketOf(store)
}

const isNotInCenter = (entry: TaskStoreResult | undefined) =>
  entry?.state === 'skipped' && entry.result === NOT_IN_CENTER
