import type { AutomationStanding } from '../../shared/market/automation-lease'
import type { ServerNotification } from '../../shared/notices/server-notification'
import type { Store } from '../../shared/stores/store-record'
import { isOurs } from '../../shared/stores/stores'
import type { LocalTask } from '../../shared/tasks/task-record'
import { countFailure, isResting } from './failures'
import { supersede } from './older-tasks'
import { breather, type PlannedTask, TaskBatch, type TaskBatchDeps } from './task-batch'
import { handlerOf, isOpen, isPendingIn, isWaitingIn } from './task-types'

interface TaskRegistryDeps extends TaskBatchDeps {
  /** The seller's stores, as the backend lists them now. */
  listStores: () => Promise<readonly Store[]>
  /** Only the computer that does the automatic work touches a center. */
  standing: () => AutomationStanding
}

/**
 * Turns the supplier's notices into to-dos and carries them out in each store. What cannot be done yet waits, without
 * counting as a failure: logged-out stores, busy ones, and those of another computer.
 */
export class TaskRegistry {
  constructor(private readonly deps: TaskRegistryDeps) {}

  /**
   * Carries them out together with what is due. Returns for each notice whether it is a to-do. Resolves when all that can
   * be done now is done.
   */
  readonly dispatchMany = async (notices: readonly ServerNotification[]): Promise<boolean[]> => {
    const { book } = this.deps
    const supported = notices.map((notice) => handlerOf(notice) !== undefined)
    const tasks = notices.filter((_, index) => supported[index]).map((notice) => book.take(notice))
    // Whoever sent them forgets them then.
    await this.#run(this.#due(), () => (tasks.length > 0 ? book.save() : book.trySave()))
    return supported
  }

  /** Tries these again, or all that are due. */
  readonly retry = (taskIds?: readonly string[]): Promise<void> => {
    if (!taskIds) return this.#run(this.#due())
    const now = this.deps.clock.now()
    const tasks = this.deps.book.tasks.filter((task) => isOpen(task) && taskIds.includes(task.taskId))
    // A person does not wait for the time of the next try.
    const isOwner = this.deps.standing() === 'owner'
    for (const task of tasks) if (isOwner && isResting(task, now)) task.retryAt = now
    return this.#run(tasks)
  }

  #due(): LocalTask[] {
    const now = this.deps.clock.now()
    const isWaiting = (task: LocalTask) =>
      Object.keys(task.stores ?? {}).some((storeId) => isWaitingIn(task, storeId))
    return this.deps.book.tasks.filter((task) => isOpen(task) && (!isResting(task, now) || isWaiting(task)))
  }

  /**
   * Tries what waits in this store. Long work there calls it between two steps, so it does not wait for to-dos that are
   * being worked on: those may be part of a batch for all stores.
   */
  readonly retryStore = (storeId: string): Promise<void> =>
    this.#run(
      this.deps.book.tasks.filter(
        (task) =>
          task.state === 'pending' &&
          (task.notification.storeId ?? storeId) === storeId &&
          isPendingIn(task, storeId) &&
          this.deps.book.workOn(task) === undefined,
      ),
    )

  /** Waits for to-dos that are being worked on, instead of doing them twice. */
  async #run(tasks: readonly LocalTask[], save: () => void = () => this.deps.book.trySave()) {
    const { book } = this.deps
    const wanted = [...new Set(tasks)]
    const fresh = wanted.filter((task) => book.workOn(task) === undefined)
    const works = wanted.flatMap((task) => book.workOn(task) ?? [])
    if (fresh.length > 0) works.push(book.hold(fresh, () => this.#runBatch(fresh, save)))
    await Promise.all(works)
  }

  async #runBatch(tasks: readonly LocalTask[], save: () => void) {
    let isChanged = true
    try {
      isChanged = await this.#process(tasks)
    } finally {
      if (isChanged) save()
    }
  }

  /** Returns whether there is anything to save. */
  async #process(requested: readonly LocalTask[]): Promise<boolean> {
    const { book, clock } = this.deps
    const isPruned = book.prune()
    const present = requested.filter((task) => book.find(task.taskId) === task)
    if (present.length === 0) return isPruned
    if (this.deps.standing() !== 'owner') return this.#hold(present) || isPruned

    const superseded = supersede(book.tasks)
    const left = present.filter((task) => !superseded.has(task))
    if (left.length === 0) return true
    let stores: readonly Store[]
    try {
      stores = (await this.deps.listStores()).filter(isOurs)
    } catch (error) {
      // Those that have failed are here only for stores that have to wait.
      const now = clock.now()
      for (const task of left) if (!isResting(task, now)) countFailure(task, { error, now })
      return true
    }

    const planned = left.flatMap((task) => this.#plan(task, stores))
    const batch = new TaskBatch(this.deps)
    await batch.prefetch(planned)
    for (const [index, plan] of planned.entries()) {
      // oxlint-disable-next-line no-await-in-loop
      await breather(index)
      // Another computer may have taken over meanwhile.
      if (this.deps.standing() !== 'owner') {
        this.#hold(planned.slice(index).map(({ task }) => task))
        break
      }
      // A newer notice may have taken its place. What it would do now could undo that one.
      if (this.deps.book.find(plan.task.taskId) !== plan.task || !isOpen(plan.task)) continue
      // oxlint-disable-next-line no-await-in-loop -- one after another
      await batch.execute(plan)
    }
    book.forget(batch.concerningNobody)
    return true
  }

  /** Tells why the to-dos wait. Returns whether that is new. */
  #hold(tasks: readonly LocalTask[]): boolean {
    const reason = waitingFor(this.deps.standing())
    const changed = tasks.filter(({ state, result }) => state === 'pending' && result !== reason)
    for (const task of changed) task.result = reason
    return changed.length > 0
  }

  /** Returns nothing when the notice is malformed, which counts as a failure. */
  #plan(task: LocalTask, stores: readonly Store[]): PlannedTask[] {
    const { notification } = task
    const targets = stores.filter(({ storeId }) => !notification.storeId || storeId === notification.storeId)
    try {
      const itemKey = handlerOf(notification)?.itemKey(notification)
      return itemKey === undefined ? [] : [{ task, itemKey, targets }]
    } catch (error) {
      countFailure(task, { error, now: this.deps.clock.now() })
      return []
    }
  }
}

function waitingFor(standing: AutomationStanding): string {
  if (standing === 'other') return '다른 PC에서 자동 처리 중입니다'
  return standing === 'unconfirmed' ? '서버 연결을 확인한 뒤 자동 처리합니다' : '로그인 후 자동 처리합니다'
}
