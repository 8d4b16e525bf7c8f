import type { ProductStatusCounts } from '../../../../shared/products/keeping/counts'

export interface StoreRoom {
  /** How many products the store has. */
  current: number
  /** How many more it may have, where the marketplace says so. */
  room?: number
  /** Where the marketplace was asked for them. */
  statuses?: ProductStatusCounts
}

/** How the stores of one marketplace are kept full. What it registers goes through its `MarketRegistration`. */
export interface MarketFilling {
  /** How often the stores are looked at (ms). A run that takes longer does not keep the other stores waiting. */
  every: number
  /** For one run of a store. The next one brings the others. */
  mostProducts: number
  capacity: (storeId: string) => Promise<StoreRoom>
  /** Asked right before a run is to begin: whether the marketplace takes more now. It may send requests. */
  takesMore?: (storeId: string) => Promise<boolean>
  /** Codes that a person has asked for and that could not be registered yet. */
  pendingCodes?: (storeId: string) => readonly string[]
  /** Products that were registered but still lack something. They come first, whatever is switched on. */
  unfinished?: {
    /** Sends no request. */
    has: (storeId: string) => boolean
    complete: (storeId: string) => Promise<unknown>
  }
}
