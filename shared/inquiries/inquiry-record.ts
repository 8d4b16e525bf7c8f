import type { CollectProgress } from '../orders/collect-progress-record'

/** A customer's question from any marketplace. */
export interface Inquiry {
  key: string
  source: 'product' | 'customer'
  storeId: string
  storeTitle: string
  category: '상품문의' | '배송' | '반품' | '교환' | '환불' | '상품' | '기타'
  askedAt: number
  waitingMs: number
  writer: string
  productName: string
  productOption?: string
  productNo: string
  productUrl?: string
  imageUrl?: string
  orderNo?: string
  productOrderNo?: string
  title?: string
  question: string
  secret?: boolean
  answer?: string
  /** A reply was sent, but we do not know whether the marketplace stored it. */
  uncertain?: boolean
  /** The question still has no reply there, so the seller may send it again. */
  retryAllowed?: boolean
  /** Set while its store can't be read: when the question was last seen there. It can't be answered now. */
  seenAt?: number
}

/** An unfinished answer. */
export interface AnswerDraft {
  text: string
  /** As it was when the seller began. */
  question: string
}

export interface InquiryStoreState {
  storeId: string
  title: string
  state: 'ok' | 'logged-out' | 'wrong-account' | 'error'
  message?: string
  collectedAt: number
  retryAt?: number
}

export interface InquiriesSnapshot {
  running: boolean
  /** The running collection reads all stores. */
  full?: boolean
  stores: InquiryStoreState[]
  inquiries: Inquiry[]
  /** Those of stores that can't be read now, only for the seller to look at. */
  earlier?: Inquiry[]
  manualOnly: boolean
  nextRunAt?: number
  collectedAt?: number
  progress?: CollectProgress
}

/** What was answered in the last seven days. */
export interface AnsweredInquiries {
  /** The rest is still being read. */
  running: boolean
  stores: Pick<InquiryStoreState, 'storeId' | 'title' | 'state' | 'message'>[]
  /** With their answers. */
  inquiries: Inquiry[]
  /** When the reading began. */
  collectedAt: number
}
