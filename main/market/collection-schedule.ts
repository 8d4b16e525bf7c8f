import type { StoreCollection } from '../../shared/orders/snapshot'
import { isOwnerclanCredentialError } from '../../shared/ownerclan/credential-error'
import { MINUTE, SECOND } from '../../shared/base/time'

/** Failures in a row that are tried again before the regular time. */
const RETRIES = 5
/** A timer may ring a little early. */
const EARLY_MS = SECOND

/** 3, 6, 12, 24 and 48 minutes; a lasting outage then waits for the regular time. */
export function collectionRetryDelay(failures: number, interval: number): number {
  return failures < 1 || failures > RETRIES ? interval : Math.min(interval, 3 * MINUTE * 2 ** (failures - 1))
}

/**
 * Whether the store is worth another try soon. A wrong supplier account is not: a person has to correct it, and each
 * further login harms it.
 */
export function storeCollectionFailed({
  state,
  ownerclan,
}: Pick<StoreCollection, 'state' | 'ownerclan'>): boolean {
  return state === 'error' || (ownerclan?.state === 'error' && !isOwnerclanCredentialError(ownerclan.message))
}

export interface CollectionOutcome {
  /** It covered every store. */
  full: boolean
  /** Not even the list of stores could be read. */
  listFailed: boolean
  /** How many stores failed for a passing reason. */
  failedStores: number
}

export interface CollectionPlan {
  /** When the collector's timer is to ring. */
  at?: number
  /** When the failed stores are tried again. */
  retryAt?: number
}

/**
 * When a collector runs next: all stores at the regular interval, in between those that failed. Only the automatic
 * mode plans anything; in the other one a person starts each collection.
 */
export class CollectionSchedule {
  #automatic = false
  #failures = 0
  #nextFullAt: number | undefined

  constructor(private readonly interval: number) {}

  get automatic(): boolean {
    return this.#automatic
  }

  /** Answers whether the mode has changed. */
  setAutomatic(automatic: boolean): boolean {
    if (automatic === this.#automatic) return false
    this.reset()
    this.#automatic = automatic
    return true
  }

  /** All stores are wanted at this time. What is collected before it moves it no further away. */
  planFull(at: number) {
    this.#nextFullAt = at
  }

  /** A collection has just ended. */
  finish(now: number, { full, listFailed, failedStores }: CollectionOutcome): CollectionPlan {
    if (!this.#automatic) return {}
    const failed = listFailed || failedStores > 0
    this.#failures = failed ? this.#failures + 1 : 0
    const retry = now + collectionRetryDelay(this.#failures, this.interval)
    const regular = now + this.interval
    let nextFull = full ? regular : Math.min(this.#nextFullAt ?? regular, regular)
    if (listFailed) nextFull = Math.min(nextFull, retry)
    this.#nextFullAt = nextFull
    return failed ? { at: Math.min(nextFull, retry), retryAt: Math.min(nextFull, retry) } : { at: nextFull }
  }

  /** Whether the timer that rings now stands for all stores. */
  fullDue(now: number): boolean {
    if (this.#nextFullAt === undefined) return true
    const left = this.#nextFullAt - now
    // No full run is ever further away than the interval, unless the clock was set back.
    return left <= EARLY_MS || left > this.interval
  }

  reset() {
    this.#automatic = false
    this.#failures = 0
    this.#nextFullAt = undefined
  }
}
