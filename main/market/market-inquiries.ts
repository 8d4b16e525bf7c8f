import type { Inquiry } from '../../shared/inquiries/inquiry-record'
import type { CollectorStore } from '../../shared/stores/store-record'

/** An inquiry as it was read last. */
export interface ReadInquiry<Origin = unknown> {
  inquiry: Inquiry
  /** What the marketplace needs to answer it. Nobody else looks into it. */
  origin: Origin
}

export interface AnswerOutcome {
  /** The marketplace shows the answer. Otherwise it may or may not have stored it. */
  stored: boolean
  /** What the marketplace told the seller. */
  message?: string
  /** Somebody has answered it elsewhere, so this answer was not sent. */
  answeredBefore?: boolean
  /** The customer has written something else since the inquiry was read, so this answer was not sent. */
  askedMore?: boolean
}

export const ANSWERED_BEFORE: AnswerOutcome = { stored: false, answeredBefore: true }
export const ASKED_MORE: AnswerOutcome = { stored: false, askedMore: true }

/** An answer that the seller has written. */
export interface InquiryAnswer<Origin = unknown> {
  store: CollectorStore
  read: ReadInquiry<Origin>
  text: string
  /**
   * Call it once, right before the request that sends the answer. From then on the answer counts as sent, whatever
   * happens. It returns the inquiry as it was read last, and throws when the inquiry must not be answered any more.
   */
  sending: () => ReadInquiry<Origin>
}

/** Reads and answers the customers' inquiries of one marketplace. */
export interface MarketInquiries<Origin = unknown> {
  /**
   * The inquiries are conversations that go on. One in which the customer has written something else since the seller
   * answered must not get the answer.
   */
  readonly conversations?: true
  /**
   * Reads the store's open inquiries, or the ones answered in the last seven days. Rejects with a `LoginStatusError`
   * when the account can't be used: its state and reason are what the seller sees.
   */
  read(
    store: CollectorStore,
    wanted: 'open' | 'answered',
    signal: AbortSignal,
  ): Promise<ReadInquiry<Origin>[]>
  /** Sends the answer, unless the marketplace shows one already, and reads it back. Never sends it twice. */
  answer(answer: InquiryAnswer<Origin>): Promise<AnswerOutcome>
  /** Called when the store was logged out or deleted. */
  forget?(storeId: string): void
}
