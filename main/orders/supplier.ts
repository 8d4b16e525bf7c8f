import type { CollectorStore } from '../../shared/stores/store-record'
import type { OrderLine } from '../../shared/orders/order-line'
import type { StoreCollectResult } from '../../shared/orders/snapshot'

/** What the supplier's side knows about the orders of the marketplaces. */
export interface OrderSupplier {
  /**
   * Links the lines to purchases, and writes what it finds into them: `ownerclan`, costs and margins, each as a new
   * object. Every store gets the state of its supplier account.
   */
  enrich(
    stores: readonly CollectorStore[],
    collected: readonly StoreCollectResult[],
    signal: AbortSignal,
  ): Promise<void>
  /**
   * Lays over a line what was ordered or linked since it was read. What it changes it replaces as well: the copies of a
   * line share what hangs on it.
   */
  overlay(line: OrderLine): void
}

/** Nothing is bought from a supplier yet. */
export const noSupplier: OrderSupplier = {
  async enrich() {},
  overlay() {},
}
