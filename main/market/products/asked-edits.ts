import type { PlannedPrice, PriceTarget, SupplierOption } from '../../../shared/products/center/center-price'
import type { SoldOutOption } from '../../../shared/products/center/center-product'

export interface PriceChangeResult {
  /** As it was given. */
  productCode: string
  centerProductId?: string
  state: 'not_found' | 'rejected' | 'planned' | 'applied'
  reason?: string
  options: PlannedPrice[]
}

export interface SoldOutResult {
  productCode: string
  centerProductId?: string
  state: 'not_found' | 'rejected' | 'applied'
  reason?: string
  /** How many options went off sale. */
  zeroed: number
  /** The codes of options that the product does not have. */
  unmatched: string[]
}

export interface PriceChangeOptions {
  /** Plans the change only. */
  dryRun?: boolean
  /** Returns why the planned prices must not be set. */
  guard?: (planned: PlannedPrice[]) => string | undefined
  ocOptions?: readonly SupplierOption[]
}

/**
 * Changes that a person asks for by the supplier's code of a product. The caller marks the store's product operation
 * meanwhile. A product that our catalog lacks is looked for at the marketplace: another computer may have registered it
 * today.
 */
export interface AskedProductEdits {
  /** Sets what customers pay. */
  setPrices: (
    storeId: string,
    productCode: string,
    targets: readonly PriceTarget[],
    options?: PriceChangeOptions,
  ) => Promise<PriceChangeResult>
  /** Takes the product off sale, or only these options of it. `guard` returns why that must not be done any more. */
  soldOut: (
    storeId: string,
    productCode: string,
    options?: readonly SoldOutOption[],
    guard?: () => string | undefined,
  ) => Promise<SoldOutResult>
}
