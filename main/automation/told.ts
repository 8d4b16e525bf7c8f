import { isRecord } from '../../shared/base/checks'
import { DAY } from '../../shared/base/time'
import type { Clock } from '../base/clock'
import { addMissing, type KeptState, keepState } from '../base/state-file'

/** No order waits for so long. */
const MEMORY = 90 * DAY

/** What the seller has been told of orders without a row in a journal. */
export class Told {
  /** By what it was about. */
  readonly #at = new Map<string, number>()
  readonly #kept: KeptState

  constructor(private readonly deps: { file: string; clock: Pick<Clock, 'now' | 'after'> }) {
    this.#kept = keepState({
      ...deps,
      parse: (json) =>
        new Map(
          Object.entries(isRecord(json) ? json : {}).flatMap(([key, at]) =>
            typeof at === 'number' ? [[key, at] as const] : [],
          ),
        ),
      take: (saved) => addMissing(this.#at, saved),
      content: () => Object.fromEntries(this.#at),
    })
  }

  has(key: string): boolean {
    return this.#at.has(key)
  }

  add(...keys: readonly string[]) {
    const now = this.deps.clock.now()
    for (const [key, at] of this.#at) if (now - at > MEMORY) this.#at.delete(key)
    for (const key of keys) this.#at.set(key, now)
    this.#kept.trySave()
  }
}
