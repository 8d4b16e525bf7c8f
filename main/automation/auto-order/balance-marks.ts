import { isRecord } from '../../../shared/base/checks'
import { DAY } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import { type KeptState, keepState } from '../../base/state-file'

/** The stores whose supplier account had too little money for a purchase, and since when. */
export class BalanceMarks {
  readonly #since = new Map<string, number>()
  readonly #kept: KeptState

  constructor(private readonly deps: { file: string; clock: Pick<Clock, 'now' | 'after'> }) {
    this.#kept = keepState({
      ...deps,
      parse: (json) => (isRecord(json) && isRecord(json.stores) ? json.stores : {}),
      take: (stores) => {
        for (const [storeId, since] of Object.entries(stores)) {
          if (Number.isFinite(since) && !this.#since.has(storeId)) this.#since.set(storeId, Number(since))
        }
      },
      content: () => ({ stores: Object.fromEntries(this.#since) }),
    })
  }

  mark(storeId: string) {
    if (this.#since.has(storeId)) return
    this.#since.set(storeId, this.deps.clock.now())
    this.#kept.trySave()
  }

  clear(storeId: string) {
    if (this.#since.delete(storeId)) this.#kept.trySave()
  }

  /** After a day nobody knows: while the balance is short, the next purchase that fails marks the store again. */
  sinceOf(storeId: string): number | undefined {
    const since = this.#since.get(storeId)
    if (since === undefined || this.deps.clock.now() - since <= DAY) return since
    this.clear(storeId)
    return undefined
  }

  storeIds(): string[] {
    return [...this.#since.keys()]
  }
}
