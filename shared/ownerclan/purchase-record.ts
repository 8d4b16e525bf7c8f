/*
 * What the supplier's interface returns. It may leave any field empty, and only the client that reads it knows that
 * what it passes on has these types.
 */

/** A time as the supplier writes it: seconds, milliseconds or text. `ownerclanCreatedAt` reads all of them. */
export type OwnerclanTime = number | string

export interface OwnerclanOptionAttribute {
  name: string
  value: string
}

export interface OwnerclanOrderProduct {
  quantity?: number | null
  price?: number | null
  shippingType?: string | null
  itemKey?: string | null
  productName?: string | null
  itemOptionInfo?: {
    optionAttributes?: { name?: string | null; value?: string | null }[] | null
    price?: number | null
  } | null
  trackingNumber?: string | null
  shippingCompanyName?: string | null
  shippedDate?: OwnerclanTime | null
}

/** A purchase, as the list of orders has it. */
export interface OwnerclanOrder {
  /** Its id for us is the `key`, or the `id` when there is none. */
  key?: string | number | null
  id?: string | number | null
  /** `paid`, `placed`, `preparing`, `shipped`, `cancelRequested`, `cancelled`, or one that we do not know. */
  status?: string | null
  createdAt?: OwnerclanTime | null
  updatedAt?: OwnerclanTime | null
  /** We write the marketplace's order number into `note` and `sellerNote`. */
  note?: string | null
  ordererNote?: string | null
  sellerNote?: string | null
  products?: OwnerclanOrderProduct[] | null
  shippingInfo?: {
    recipient?: { name?: string | null; phoneNumber?: string | null } | null
    shippingFee?: number | null
  } | null
  /** Charges are negative. */
  transactions?: { amount?: { currency?: string | null; value?: number | null } | null }[] | null
}

export interface OwnerclanItemOption {
  key?: string | number | null
  quantity?: number | null
  optionAttributes?: OwnerclanOptionAttribute[] | null
  /** The whole price of one, not an addition to the item's price. */
  price?: number | null
}

/** An item for sale. */
export interface OwnerclanItem {
  status?: string | null
  price?: number | null
  shippingFee?: number | null
  /** `inAdvance`: paid with the order. `uponArrival`: paid by the receiver. */
  shippingType?: string | null
  options?: OwnerclanItemOption[] | null
}

/** What a purchase would cost. */
export interface OwnerclanSimulation {
  itemAmounts: { amount: number; itemKey: string }[]
  shippingAmount: number
  extraShippingFeeExists: boolean
}

/** The current state of one purchase. */
export interface OwnerclanPurchaseState {
  status: string | null
  trackingNumbers: string[]
}

/** What is sent to buy something. It holds the receiver's address, so it is never stored, logged or shown. */
export interface OwnerclanOrderInput {
  recipient: {
    name: string
    phoneNumber: string
    destinationAddress: { addr1: string; addr2: string; postalCode: string }
  }
  sender: { name: string; phoneNumber: string }
  products: { itemKey: string; quantity: number; optionAttributes: string[] }[]
  note: string
  sellerNote: string
  ordererNote: string
}
