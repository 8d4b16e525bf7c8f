import type { CollectorStore } from '../../../shared/stores/store-record'
import type { OrderLine, OrderSheet } from '../../../shared/orders/order-line'
import type { StoreCollection, StoreCollectResult } from '../../../shared/orders/snapshot'
import type { ProductCounts, ProductStatusCounts } from '../../../shared/products/keeping/counts'

/** The collection that a marketplace's reading is part of. */
export interface CollectionRun {
  /** Aborted when the collection is stopped. */
  signal: AbortSignal
  /** Called when the reading of the store begins, after all waiting. */
  started: () => void
}

/** What a marketplace shows of some orders at this moment. Those that are missing it doesn't show as to be sent. */
export type OrdersLook = Pick<StoreCollectResult, 'orders' | 'sheets'>

/** Reads the orders of one marketplace. */
export interface MarketOrders {
  /** Its lists hide receivers, which are asked for once and kept. */
  readonly keepsReceivers?: boolean
  /** Stores with the same group are read one after another: they share a login and its page. */
  groupOf(store: CollectorStore): string
  /** A store that fails has that as its result. Rejects only when the marketplace could not be asked at all. */
  collect(store: CollectorStore, run: CollectionRun): Promise<StoreCollectResult>
  /**
   * Reads the orders of these lines and what their buyers want to cancel, which takes a few requests where the whole store
   * takes dozens. Returns undefined when they are too far apart for that.
   */
  look?(storeId: string, lines: readonly OrderLine[]): Promise<OrdersLook | undefined>
  /**
   * Asks anew for what is known of the order's receiver and products only from an earlier collection. Returns undefined
   * when nothing is, and rejects when it can't be found out.
   */
  renewSheet?(sheet: OrderSheet): Promise<OrderSheet | undefined>
  /** These lines have been confirmed since they were read. */
  confirmed?(storeId: string, productOrderNos: readonly string[]): void
  /** Called when the store was logged out or deleted. */
  forget?(storeId: string): void
}

export interface ProductNumbers {
  productCounts?: ProductCounts
  productStatuses?: ProductStatusCounts
}

/** The numbers of products change slowly, so they aren't read with every collection of orders. */
export interface ProductNumbersCache {
  due(storeId: string): boolean
  /** Records what was read, even if that failed, and returns the latest known numbers. */
  carry(
    storeId: string,
    read?: ProductNumbers,
  ): Pick<StoreCollection, 'productCounts' | 'productStatuses' | 'productCountsAt'>
}

/** For marketplaces that have no such numbers. */
export const noProductNumbers: ProductNumbersCache = { due: () => false, carry: () => ({}) }
