import type { CollectorStore } from '../../shared/stores/store-record'
import type { OrderLine } from '../../shared/orders/order-line'
import type { StoreCollectResult } from '../../shared/orders/snapshot'

/** What the supplier's side adds to the orders of the marketplaces. */
export interface OrderSupplier {
  /**
   * Links the lines to purchases and adds `ownerclan`, costs and margins to them, each as a new object. Also sets the
   * state of each store's supplier account.
   */
  enrich(
    stores: readonly CollectorStore[],
    collected: readonly StoreCollectResult[],
    signal: AbortSignal,
  ): Promise<void>
  /**
   * Adds to a line what was ordered or linked since it was read. It must replace nested objects instead of changing
   * them, because copies of the line share them.
   */
  overlay(line: OrderLine): void
  /** Called with lines as they were before they were confirmed from here. */
  confirming?(lines: readonly OrderLine[]): void
  /** A person wants to see what is true now, so nothing may be taken from memory. */
  renew?(): void
}

/** For tests of orders alone. */
export const noSupplier: OrderSupplier = {
  async enrich() {},
  overlay() {},
}
