export type KakaoEventName =
  | 'new_orders'
  | 'auto_order_success'
  | 'auto_order_failure'
  | 'insufficient_balance'
  | 'inquiries'
  | 'cancel_oc_cancelled'
  | 'cancel_oc_requested'
  | 'cancel_shipped'

/** A message to the seller's KakaoTalk, in the backend's format. */
export interface KakaoEvent {
  storeId: string
  event: KakaoEventName
  /** The same for the same facts, so that nobody gets a message twice. */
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
