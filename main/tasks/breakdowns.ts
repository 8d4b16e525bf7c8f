import type { LocalTask } from '../../shared/tasks/task-record'
import type { Clock } from '../base/clock'

/**
 * So often a change must fail while the store's center saves others before the fault is its own. The product goes off sale
 * for it, so a chance must not decide that.
 */
const MOST_ACCIDENTS = 3

interface Breakdown {
  at: number
  /** How often others were saved between two failures of this one. */
  passedOver: number
}

/**
 * Tells a center that breaks down over some products, however many, from one that is down. Knows nothing of before the
 * start, and finds it out again.
 */
export class Breakdowns {
  readonly #savedAt = new Map<string, number>()
  readonly #failures = new WeakMap<LocalTask, Map<string, Breakdown>>()

  constructor(private readonly clock: Pick<Clock, 'now'>) {}

  saved(storeId: string) {
    this.#savedAt.set(storeId, this.clock.now())
  }

  failed(task: LocalTask, storeId: string) {
    const ofTask = this.#failures.get(task) ?? new Map<string, Breakdown>()
    const { at = Infinity, passedOver = 0 } = ofTask.get(storeId) ?? {}
    const isPassedOver = (this.#savedAt.get(storeId) ?? 0) > at
    ofTask.set(storeId, { at: this.clock.now(), passedOver: passedOver + Number(isPassedOver) })
    this.#failures.set(task, ofTask)
  }

  isOwnFault(task: LocalTask, storeId: string): boolean {
    return (this.#failures.get(task)?.get(storeId)?.passedOver ?? 0) >= MOST_ACCIDENTS
  }
}
