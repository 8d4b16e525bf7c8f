import type { RegistrationProgress } from '../../../shared/products/registration-record'

/** The present or last registration of each store, on all marketplaces. The page sees copies. */
export class RegistrationRecords {
  readonly #records = new Map<string, RegistrationProgress>()

  constructor(private readonly deps: { changed: (progress: RegistrationProgress) => void }) {}

  readonly get = (storeId: string): RegistrationProgress | undefined => this.#records.get(storeId)

  /** Of any store without an argument. */
  readonly isRegisteringProducts = (storeId?: string): boolean => {
    const records = storeId === undefined ? [...this.#records.values()] : [this.#records.get(storeId)]
    return records.some((record) => record?.state === 'running')
  }

  /** Takes the place of the store's earlier record. */
  begin(record: RegistrationProgress) {
    this.#records.set(record.storeId, record)
    this.report(record, {})
  }

  /** What an earlier run still has to say changes its own record only. */
  report(record: RegistrationProgress, change: Partial<RegistrationProgress>) {
    Object.assign(record, change)
    if (this.#records.get(record.storeId) !== record) return
    try {
      this.deps.changed(structuredClone(record))
    } catch {
      // A window that has closed must not disturb the run.
    }
  }
}
