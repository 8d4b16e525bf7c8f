/** A product as it is found by its code. */
export interface ProductRow {
  /** The marketplace's own number of the product. */
  id: string
  /** The numbers under which shoppers and orders know it. */
  channelNos: string[]
  name: string
  status: string
}

/** A product as a marketplace lists it. */
export interface CenterProductRow extends ProductRow {
  stockQuantity: number
  /** 0 is proof that it never sold; null says that nobody knows. */
  saleCount: number | null
  subscription: boolean
}

/** An option that the supplier no longer has. */
export interface SoldOutOption {
  /** The supplier's code, with or without the shop's prefix. */
  key?: string
  attributes: { name: string; value: string }[]
}

export interface OptionZeroResult {
  /** The marketplace's ids of the options that now have no stock, whoever set that. */
  zeroed: string[]
  /** They are no options of the product. */
  unmatched: SoldOutOption[]
}
