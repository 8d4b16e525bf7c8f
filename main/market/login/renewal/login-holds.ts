import type { Clock } from '../../../base/clock'
import { keepState, type KeptState } from '../../../base/state-file'

/** The stores that their seller has logged out. They stay so, also after a restart, until a person logs them in. */
export class LoginHolds {
  readonly #storeIds = new Set<string>()
  readonly #kept: KeptState

  /** `file`: `login-holds.json` */
  constructor(deps: { file: string; clock: Pick<Clock, 'now' | 'after'> }) {
    this.#kept = keepState({
      ...deps,
      parse: (json) => (Array.isArray(json) ? json.filter((id) => typeof id === 'string') : []),
      take: (saved) => {
        for (const storeId of saved) this.#storeIds.add(storeId)
      },
      content: () => [...this.#storeIds],
    })
  }

  has(storeId: string): boolean {
    return this.#storeIds.has(storeId)
  }

  /** Returns those that were not held before. */
  add(storeIds: readonly string[]): string[] {
    const added = storeIds.filter((storeId) => !this.has(storeId))
    for (const storeId of added) this.#storeIds.add(storeId)
    if (added.length > 0) this.#kept.trySave()
    return added
  }

  delete(storeIds: readonly string[]) {
    const gone = storeIds.filter((storeId) => this.#storeIds.delete(storeId))
    if (gone.length > 0) this.#kept.trySave()
  }
}
