import type { OwnerclanErrorCode } from './order-error'

/** The supplier's option that a line of the order will be bought in. */
export interface ResolvedOption {
  productOrderNo: string
  itemKey: string
  text: string
}

/** What a purchase would cost and earn. Nothing has been bought. */
export interface OwnerclanOrderPreview {
  /** One for each line, in the order in which the lines were selected. */
  itemAmounts: { amount: number; itemKey: string; productOrderNo: string }[]
  shippingAmount: number
  extraShippingFeeExists: boolean
  /** All items with shipping. */
  cost: number
  /** Missing unless the marketplace says for each line what it pays out. */
  settlement?: number
  margin?: number
  /** In percent of the settlement. */
  marginRate?: number
  belowMinMargin: boolean
  resolvedOptions: ResolvedOption[]
  /** What the seller has to look at first. */
  warnings: { code: OwnerclanErrorCode; message: string }[]
}

/** What the seller has confirmed after seeing the warnings. */
export interface OwnerclanPlaceOptions {
  /** Buy although nobody knows whether an earlier attempt has bought the same. */
  confirmUncertain?: boolean
  /** Buy although there is a similar purchase. */
  confirmDuplicate?: boolean
}

export interface OwnerclanPlaceResult {
  purchaseIds: string[]
  cost: number
}

export interface OwnerclanLinkResult {
  linked: string[]
  failed: { purchaseId: string; reason: string }[]
}
