import type { StoreCollection } from '../../../shared/orders/snapshot'
import { isOwnerclanCredentialError } from '../../../shared/ownerclan/credential-error'
import { MINUTE, SECOND } from '../../../shared/base/time'

/** So many failures in a row are retried before the regular time. */
const RETRIES = 5
/** So much longer than the interval it may take from the beginning of one collection to that of the next. */
const LONGEST_DELAY = 10 * MINUTE
const SHORTEST_PAUSE = 5 * MINUTE
/** Timers may fire slightly early. */
const EARLY_MS = SECOND

/** 3, 6, 12, 24 and 48 minutes. After that the next try is at the regular time. */
function collectionRetryDelay(failures: number, interval: number): number {
  return failures < 1 || failures > RETRIES ? interval : Math.min(interval, 3 * MINUTE * 2 ** (failures - 1))
}

/**
 * Whether to retry the store soon. A wrong supplier password is not retried: the seller has to correct it, and each
 * failed login brings the account closer to being locked.
 */
export function storeCollectionFailed({
  state,
  ownerclan,
}: Pick<StoreCollection, 'state' | 'ownerclan'>): boolean {
  // Nothing is bought on a list of purchases that may lack some.
  const isShort = ownerclan?.state === 'ok' && ownerclan.truncated === true
  const hasFailed = ownerclan?.state === 'error' && !isOwnerclanCredentialError(ownerclan.message)
  return state === 'error' || isShort || hasFailed
}

export interface CollectionOutcome {
  /** All stores were collected. */
  full: boolean
  /** When that began. */
  began?: number
  /** Not even the list of stores could be read. */
  listFailed: boolean
  /** Stores that failed for a reason that may go away by itself. */
  failedStores: number
  /** Only other stores were read this time. The failed ones still wait for their appointed retry. */
  othersOnly?: boolean
}

interface CollectionPlan {
  /** When the collector's timer should fire. */
  at?: number
  /** When the failed stores are retried. */
  retryAt?: number
}

/**
 * Plans when a collector runs next: all stores at the regular interval, and failed ones in between. Without the
 * automatic mode nothing is planned, and a person starts each collection.
 */
export class CollectionSchedule {
  #automatic = false
  #failures = 0
  #nextFullAt: number | undefined
  #retryAt: number | undefined
  /** The same without the automatic mode. */
  #retryByHandAt: number | undefined

  constructor(private readonly interval: number) {}

  get automatic(): boolean {
    return this.#automatic
  }

  /** Empty before the first one was made. */
  get plan(): CollectionPlan {
    return { at: this.#retryAt ?? this.#nextFullAt, retryAt: this.#retryAt }
  }

  /** Returns whether the mode has changed. `forNow`: it will come back, and go on with its plan. */
  setAutomatic(automatic: boolean, forNow = false): boolean {
    const hasChanged = automatic !== this.#automatic
    if (!automatic && !forNow) this.reset()
    this.#automatic = automatic
    return hasChanged
  }

  /** Plans the next collection of all stores. Collecting single stores before that doesn't postpone it. */
  planFull(at: number) {
    this.#nextFullAt = at
  }

  /**
   * When all stores are due again. With dozens of them one collection takes long, and nothing is bought with data that are
   * much older than the interval.
   */
  afterFull(now: number, began: number): number {
    const late = began + this.interval + LONGEST_DELAY
    return Math.min(now + this.interval, Math.max(now + SHORTEST_PAUSE, late))
  }

  /** A collection has just ended. */
  finish(now: number, outcome: CollectionOutcome): CollectionPlan {
    if (!this.#automatic) return this.#finishByHand(now, outcome)
    const { full, began = now, listFailed, failedStores, othersOnly } = outcome
    const failed = listFailed || failedStores > 0
    const appointed = failed && (othersOnly || isAhead(this.#retryAt, now)) ? this.#retryAt : undefined
    if (appointed === undefined) this.#failures = failed ? this.#failures + 1 : 0
    const retry = appointed ?? now + collectionRetryDelay(this.#failures, this.interval)
    const regular = now + this.interval
    let nextFull = full ? this.afterFull(now, began) : Math.min(this.#nextFullAt ?? regular, regular)
    if (listFailed) nextFull = Math.min(nextFull, retry)
    this.#nextFullAt = nextFull
    this.#retryAt = failed ? Math.min(nextFull, retry) : undefined
    return { at: this.#retryAt ?? nextFull, retryAt: this.#retryAt }
  }

  /** Without the automatic mode only what could not even begin is tried again. */
  #finishByHand(now: number, { full, listFailed }: CollectionOutcome): CollectionPlan {
    if (full && !listFailed && this.#nextFullAt !== undefined) {
      this.#nextFullAt = now + this.interval
      this.#retryAt = undefined
    }
    if (!listFailed) {
      this.#failures = 0
      this.#retryByHandAt = undefined
    } else if (!isAhead(this.#retryByHandAt, now)) {
      this.#failures += 1
      this.#retryByHandAt =
        this.#failures <= RETRIES ? now + collectionRetryDelay(this.#failures, this.interval) : undefined
    }
    return this.#retryByHandAt === undefined ? {} : { at: this.#retryByHandAt }
  }

  /** Whether the timer that fires now is for all stores. */
  fullDue(now: number): boolean {
    if (this.#nextFullAt === undefined) return true
    const left = this.#nextFullAt - now
    // When it is further away than the interval, the clock was set back.
    return left <= EARLY_MS || left > this.interval
  }

  reset() {
    this.#automatic = false
    this.#failures = 0
    this.#nextFullAt = undefined
    this.#retryAt = undefined
    this.#retryByHandAt = undefined
  }
}

/**
 * Whether the appointed retry is still to come. Until then a failure is the same one again: somebody who asks three times
 * in a row while the network is away must not wait longer for it.
 */
const isAhead = (retryAt: number | undefined, now: number) =>
  retryAt !== undefined && now < retryAt - EARLY_MS
