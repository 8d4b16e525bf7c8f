import type { CollectProgress } from '../orders/collect-progress-record'

/** One customer question of any marketplace. */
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
  /** An answer was sent, and whether it was stored is not known. */
  uncertain?: boolean
  /** Seen unanswered again: the seller may send once more. */
  retryAllowed?: boolean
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
  stores: InquiryStoreState[]
  inquiries: Inquiry[]
  manualOnly: boolean
  nextRunAt?: number
  collectedAt?: number
  progress?: CollectProgress
}
