import { isRecord } from '../../../shared/base/checks'
import type { Clock } from '../../base/clock'
import { addMissing, type KeptState, keepState } from '../../base/state-file'

/** The result of the last login with a store's supplier account: either `userName` or `error` is set. */
interface OwnerclanVerificationRecord {
  at: number
  /** The user name that was accepted. */
  userName?: string
  /** Why the account was refused. */
  error?: string
}

/**
 * Remembers for each store whether its supplier account works. If the file is lost, the next check finds out again.
 */
export class OwnerclanVerification {
  readonly #records = new Map<string, OwnerclanVerificationRecord>()
  readonly #kept: KeptState

  /** `file`: `ownerclan-verification.json` in the data folder. */
  constructor(private readonly deps: { file: string; clock: Clock }) {
    this.#kept = keepState({
      ...deps,
      parse: recordsIn,
      take: (saved) => addMissing(this.#records, saved),
      content: () => Object.fromEntries(this.#records),
    })
  }

  readonly get = (storeId: string): OwnerclanVerificationRecord | undefined => this.#records.get(storeId)

  verified(storeId: string, userName: string) {
    const name = userName.trim()
    if (this.get(storeId)?.userName !== name) this.#set(storeId, { userName: name })
  }

  failed(storeId: string, error: string) {
    if (this.get(storeId)?.error !== error) this.#set(storeId, { error })
  }

  #set(storeId: string, outcome: { userName: string } | { error: string }) {
    this.#records.set(storeId, { at: this.deps.clock.now(), ...outcome })
    this.#kept.trySave()
  }
}

function recordsIn(json: unknown): Map<string, OwnerclanVerificationRecord> {
  const records = new Map<string, OwnerclanVerificationRecord>()
  for (const [storeId, record] of isRecord(json) ? Object.entries(json) : []) {
    if (!isRecord(record) || typeof record.at !== 'number') continue
    const { at, userName, error } = record
    if (typeof error === 'string') records.set(storeId, { at, error })
    else if (typeof userName === 'string') records.set(storeId, { at, userName })
  }
  return records
}
