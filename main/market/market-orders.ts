import type { CollectorStore } from '../../shared/stores/store-record'
import type { StoreCollection, StoreCollectResult } from '../../shared/orders/snapshot'
import type { ProductCounts, ProductStatusCounts } from '../../shared/products/counts'

/** The collection that a reading is part of. */
export interface CollectionRun {
  /** Aborted when nobody wants the orders any more. */
  signal: AbortSignal
  /** The store's turn has come, after all waiting. */
  started(store: CollectorStore): void
  finished(result: StoreCollectResult): void
}

/** How the orders of one marketplace are read. */
export interface MarketOrders {
  /** Stores with the same name here are read in one go. */
  groupOf(store: CollectorStore): string
  /**
   * Reads the stores of one group, one after another. What goes wrong with a store is its result; rejects only when
   * the marketplace could not be asked at all.
   */
  collectSlotStores(stores: readonly CollectorStore[], run: CollectionRun): Promise<void>
  /** These lines were confirmed after they were read. */
  confirmed?(storeId: string, productOrderNos: readonly string[]): void
  /** The store was logged out or deleted. */
  forget?(storeId: string): void
}

export interface ProductNumbers {
  productCounts?: ProductCounts
  productStatuses?: ProductStatusCounts
}

/** The numbers of products change slowly: they are read along with the orders, but not each time. */
export interface ProductNumbersCache {
  due(storeId: string): boolean
  /** Takes what was read, a failed attempt too, and answers what is known now. */
  carry(
    storeId: string,
    read?: ProductNumbers,
  ): Pick<StoreCollection, 'productCounts' | 'productStatuses' | 'productCountsAt'>
}

/** Where nobody keeps them, they are not read. */
export const noProductNumbers: ProductNumbersCache = { due: () => false, carry: () => ({}) }
