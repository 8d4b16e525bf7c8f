import type { StoreSettingsView } from '../../../shared/stores/store-record'
import type { CategoryRestriction } from '../../../shared/products/center/category-restriction'
import type { CategoryAttribute } from '../../../shared/products/prepare/types'
import type { NaverTag, PreparedProduct } from '../../../shared/products/prepared-product'
import type { RegistrationResult } from '../../../shared/products/registration-record'

/**
 * What is looked up in a SmartStore center. A failure with the code `CENTER_UNAVAILABLE` or `CONTRACT_CHANGED` ends the
 * whole preparation; any other is that of one product.
 */
export interface PreparationCenter {
  categoryRestrictions(categoryId: string): Promise<CategoryRestriction>
  /** Empty for a category without attributes. */
  categoryAttributes(categoryId: string): Promise<readonly CategoryAttribute[]>
  recommendTags(query: string): Promise<readonly NaverTag[]>
}

/** One request to register products by the supplier's codes. */
export interface PreparationContext {
  /** The store to register in, on any marketplace. */
  storeId: string
  store: StoreSettingsView
  /** Gets what is excluded or fails. Products that it lists as registered are done. */
  result: Pick<RegistrationResult, 'registered' | 'excluded' | 'failed' | 'stopped'>
  /** Goes on with earlier attempts. Otherwise each code has three new ones. */
  resume?: boolean
  center: PreparationCenter
  /** How many of those that are not in the pool yet have been prepared. */
  progress: (prepared: number, total: number) => void
  /** Gets at most 20 products at a time, one group after another. */
  register: (products: PreparedProduct[]) => Promise<void>
}

/** Gets products ready to be registered. Rejects when a group could not be registered. */
export type PrepareOwnerclanCodes = (codes: readonly string[], context: PreparationContext) => Promise<void>

/** Opens the center of a store for the lookups of a preparation. */
export type WithPreparationCenter = <Result>(
  storeId: string,
  work: (center: PreparationCenter) => Promise<Result>,
) => Promise<Result>

export interface PreparationRequest
  extends Pick<PreparationContext, 'storeId' | 'store' | 'result'>,
    Partial<Pick<PreparationContext, 'progress' | 'resume'>> {}

/** Returns those products that are ready. The result tells of the others. */
export type PrepareProducts = (
  codes: readonly string[],
  request: PreparationRequest,
) => Promise<PreparedProduct[]>
