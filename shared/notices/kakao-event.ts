export type KakaoEventName =
  | 'new_orders'
  | 'auto_order_success'
  | 'auto_order_failure'
  | 'insufficient_balance'
  | 'inquiries'
  | 'cancel_oc_cancelled'
  | 'cancel_oc_requested'
  | 'cancel_shipped'

/** One message to the seller's KakaoTalk, as the backend takes it. */
export interface KakaoEvent {
  storeId: string
  event: KakaoEventName
  /** The same for the same fact, so that nobody is told twice. */
  dedupeKey: string
  orderNo?: string
  /** Texts have at most 200 characters, the status label 20. */
  productName?: string
  statusLabel?: string
  reason?: string
  summary?: string
  extraCount?: number
  amount?: number
  profitRate?: number
  count?: number
}
