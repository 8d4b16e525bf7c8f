import type { Clock } from '../base/clock'
import type { Unsubscribe } from '../base/events'
import { REST } from './rests'

export interface NextTryDeps {
  clock: Pick<Clock, 'after'>
  /** Collects the orders of these stores again, which runs all automations. */
  recollect: (storeIds: readonly string[]) => void
}

/** Has stores collected again soon: what a service could not do just now is not left until the next regular time. */
export class NextTry {
  readonly #storeIds = new Set<string>()
  #cancel: Unsubscribe = () => {}

  constructor(private readonly deps: NextTryDeps) {}

  readonly plan = (...storeIds: string[]) => {
    for (const storeId of storeIds) this.#storeIds.add(storeId)
    this.#cancel()
    const recollect = () => {
      const waiting = [...this.#storeIds]
      this.#storeIds.clear()
      this.deps.recollect(waiting)
    }
    this.#cancel = this.deps.clock.after(REST, recollect, { background: true })
  }

  stop() {
    this.#cancel()
  }
}
