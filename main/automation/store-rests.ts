import { HOUR } from '../../shared/base/time'
import type { Clock } from '../base/clock'
import { Rests } from './rests'

/** For so long a store that has been tried again soon waits for its regular collections. */
const PATIENCE = 6 * HOUR

interface StoreRestsDeps {
  clock: Pick<Clock, 'now'>
  /** Has the store collected again when it has rested. */
  tryAgain: (storeId: string) => void
}

/**
 * Stores that could not be worked on. Most troubles last for a minute, and no buyer should wait an hour for that. Some last
 * for a day, and each try has the store collected again.
 */
export class StoreRests {
  readonly #rests: Rests
  /** When each store was last to be tried again soon. */
  readonly #triedAt = new Map<string, number>()

  constructor(private readonly deps: StoreRestsDeps) {
    this.#rests = new Rests(deps.clock)
  }

  begin(storeId: string) {
    const now = this.deps.clock.now()
    this.#rests.begin(storeId)
    // The clock may have been set back.
    if (Math.abs(now - (this.#triedAt.get(storeId) ?? -Infinity)) < PATIENCE) return
    this.#triedAt.set(storeId, now)
    this.deps.tryAgain(storeId)
  }

  readonly has = (storeId: string): boolean => this.#rests.has(storeId)
}
