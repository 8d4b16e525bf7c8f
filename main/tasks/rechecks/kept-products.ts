import { areTexts } from '../../../shared/base/checks'
import type { Clock } from '../../base/clock'
import { keepState, type KeptState, savedMap, type StateFile } from '../../base/state-file'

interface KeptProductsDeps {
  file: StateFile
  clock: Pick<Clock, 'now' | 'after'>
}

/** Some products of each store, which are remembered from run to run. */
export class KeptProducts {
  /** By store, the supplier's codes. */
  readonly #codes = new Map<string, Set<string>>()
  readonly #kept: KeptState

  constructor(deps: KeptProductsDeps) {
    this.#kept = keepState({
      ...deps,
      parse: (json) => savedMap(json, areTexts),
      take: (saved) => {
        for (const [storeId, codes] of saved) {
          this.#codes.set(storeId, new Set([...codes, ...(this.#codes.get(storeId) ?? [])]))
        }
      },
      content: () => Object.fromEntries([...this.#codes].map(([storeId, codes]) => [storeId, [...codes]])),
      forget: () => this.#codes.clear(),
    })
  }

  get codes(): ReadonlyMap<string, ReadonlySet<string>> {
    return this.#codes
  }

  has(storeId: string, itemKey: string): boolean {
    return this.#codes.get(storeId)?.has(itemKey) === true
  }

  add(storeId: string, itemKey: string) {
    if (this.has(storeId, itemKey)) return
    this.#codes.set(storeId, (this.#codes.get(storeId) ?? new Set()).add(itemKey))
    this.#kept.trySave()
  }

  delete(storeId: string, itemKey: string) {
    if (this.#codes.get(storeId)?.delete(itemKey)) this.#kept.trySave()
  }
}
