import type { Store } from '../../shared/account/store-record'
import type { KakaoEvent } from '../../shared/notices/kakao-event'
import type { LocalNotice } from '../../shared/notices/notice-record'

/** Collects the orders or the inquiries of all stores, by itself or when a person asks. */
export interface Collector<Snapshot> {
  snapshot(): Snapshot
  /** After a sign-in. Does nothing while it is on. */
  start(): void
  /** After a sign-out: nothing that was collected stays. */
  stop(): void
  /** Only the computer that does the automatic work collects without being asked. */
  setAutomatic(automatic: boolean): void
  /** Collects all stores, or these. Where it answers a promise, that resolves when it is done. */
  refresh(storeIds?: readonly string[]): Promise<void> | void
  /** Moves the next collection to so many milliseconds from now. */
  refreshAfterWake(delay: number): void
  /** Forgets what was collected of the store: logged out, or gone with all that is known of it. */
  clear(storeId: string, options?: { removeStore?: boolean }): void
  /** At the end of each collection, whole or in part. */
  onCollected(listener: () => void): () => void
}

/** Runs after each collection of orders, one after the other. */
export interface OrderAutomation {
  run(): Promise<void>
  stop(): void
}

/**
 * Services of other rooms that work for whoever is signed in. One may be missing, because it is not part of this build
 * or its file is damaged: all who use it ask at each call, and go on without it.
 */
export interface Services {
  inbox?: {
    start(): void
    stop(): void
    poll(): Promise<void>
    addLocalBatch(notices: LocalNotice[]): void
  }
  kakao?: {
    start(): void
    stop(): void
    enqueue(events: KakaoEvent[]): void
  }
  /** Sends what the log found broken. */
  reporter?: { retry(): Promise<void> }
  autoCancel?: OrderAutomation
  autoOrder?: OrderAutomation
  autoInvoice?: OrderAutomation
  /** Goes on with registrations that the last run left unfinished. */
  resumeProducts?: (stores: readonly Store[]) => Promise<void>
}
