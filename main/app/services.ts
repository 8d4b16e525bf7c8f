import type { Store } from '../../shared/stores/store-record'
import type { InquiriesSnapshot } from '../../shared/inquiries/inquiry-record'
import type { AppCommand } from '../../shared/market/automation-lease'
import type { KakaoEvent } from '../../shared/notices/kakao-event'
import type { LocalNotice } from '../../shared/notices/notice-record'

/** What collects the inquiries. Like that of the orders it works by itself only where the automatic work is done. */
export interface InquiryCollecting {
  start(): void
  stop(): void
  setAuto(auto: boolean): void
  getInquiriesSnapshot(): InquiriesSnapshot
  /** One store or all; resolves when they have been read. */
  refreshInquiries(storeId?: string): Promise<void>
  refreshInquiriesAfterWake(delayMs: number): void
  clearStoreInquiries(storeId: string, removeStore?: boolean): void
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
  notificationInbox?: {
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
  diagnosticReporter?: { retry(): Promise<void> }
  /** Carries out what the maker asks of this copy. */
  appCommands?: { run(commands: readonly AppCommand[]): void }
  /** Buys from the supplier. */
  ordering?: { isBusy(): boolean }
  autoCancel?: OrderAutomation
  autoOrder?: OrderAutomation & {
    /** A person has taken the order over. */
    manual(storeId: string, orderNo: string, productOrderNos: readonly string[]): void
  }
  autoInvoice?: OrderAutomation
  /** Goes on with registrations that the last run left unfinished. */
  resumeProducts?: (stores: readonly Store[]) => Promise<void>
}
