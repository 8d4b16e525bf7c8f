import { batches } from '../../../shared/base/lists'
import type { CenterProductRow } from '../../../shared/products/center/center-product'
import type { ProductStatus } from '../../../shared/products/center/product-status'

/** A product as the deletion needs it. A row without `channelNos` is never deleted: nobody can say whether it sold. */
export interface DeleteProductRow extends Omit<CenterProductRow, 'stockQuantity'> {
  /** Whose product it is: the `accountId` of the `DeletionCenter`, or it belongs to another store. */
  accountId: string
  /** 0 when it is unknown. */
  registeredAt: number
  price?: number
  category?: string
  sellerManagementCode?: string
}

export interface SoldOrder {
  productNo: string
  orderedAt: number
}

export interface ProductVisits {
  channelProductNo: string
  visits: number
}

/** What the marketplace says of the deletion that was started last. */
export interface DeletionJob {
  completed: boolean
  errorMessage?: string
  successIds: string[]
  /** Why products were refused, by their `id` or by one of their `channelNos`. */
  messages: ReadonlyMap<string, string>
}

/** What the deletion asks a marketplace. One port serves one step, in which the account works for the store. */
export interface DeletePort {
  /** All paid orders of a time. Missing where the rows themselves prove what never sold. */
  orders?: (window: { from: number; to: number }) => Promise<SoldOrder[]>
  /** The most visited products of some days (yyyy-MM-dd). Missing where none are kept for their visits. */
  visits?: (window: { startDate: string; endDate: string }) => Promise<ProductVisits[]>
  /** How many products one page should have where each of them costs requests. */
  pageSize?: number
  /**
   * A page of the products in these statuses, the newest registration first. Pages count from 0, and `total` counts all
   * products of the statuses. Only pages that are asked for should cost anything.
   */
  products: (
    statuses: readonly ProductStatus[],
    page: number,
    size: number,
  ) => Promise<{ rows: DeleteProductRow[]; total: number }>
  /** As they are now. A product that is gone is missing, or has the status DELETE. */
  findByChannelNos: (channelNos: readonly string[]) => Promise<DeleteProductRow[]>
  /**
   * Deletes at most 100 products for good. `STARTED` means that the marketplace has begun. Never called twice, except for
   * products that were refused together: those are sent one by one.
   */
  startDelete: (ids: readonly string[]) => Promise<{ status?: string }>
  progress: () => Promise<DeletionJob | undefined>
}

export interface DeletionCenter {
  accountId: string
  /** One step: the task has the store's account to itself. Other work may run between two steps. */
  run: <Result>(task: (port: DeletePort) => Promise<Result>) => Promise<Result>
}

/** Deletes products on one marketplace. */
export interface MarketDeletion {
  /** How long the marketplace may take to carry out what it has accepted. */
  progressTimeoutMs: number
  /** Only the orders that we have collected tell what has sold, so the latest ones are read before anything goes. */
  soldByOrders?: true
  /** `excludeInspecting`: products that the marketplace still inspects are kept. */
  withCenter: <Result>(
    storeId: string,
    work: (center: DeletionCenter) => Promise<Result>,
    options?: { excludeInspecting?: boolean },
  ) => Promise<Result>
}

/** What whoever deletes products may still learn right before each request. */
export interface LastChecks {
  /** Runs first, while no account is held. Nothing is deleted when it fails. */
  lookAgain?: () => Promise<void>
  /** Returns why the product stays after all. */
  keep?: (id: string) => string | undefined
  /** Called right before each request, with the channel numbers of the products that may be gone from then on. */
  leaving?: (channelNos: readonly string[]) => void
}

/** How many numbers are looked up in one step. */
const LOOKUP = 100

/**
 * Returns the store's products with these channel numbers, without those that are gone. For where a search by codes or a
 * list lacks products that we know: both may come empty without a fault in sight.
 */
export const productsByNumber = (
  deletion: MarketDeletion,
  storeId: string,
  channelNos: readonly string[],
): Promise<DeleteProductRow[]> =>
  deletion.withCenter(storeId, async ({ accountId, run }) => {
    const found: DeleteProductRow[] = []
    for (const batch of batches(channelNos, LOOKUP)) {
      found.push(...(await run((port) => port.findByChannelNos(batch))))
    }
    return found.filter((row) => row.accountId === accountId && row.status !== 'DELETE')
  })
