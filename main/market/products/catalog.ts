/** A product of ours, as the catalog of its store lists it. */
export interface CatalogRow {
  /** On SmartStore the channel number, because the center's export has no other. */
  id: string
  channelNos: string[]
  name?: string
}

export interface ScannedProduct extends CatalogRow {
  /** The seller's own code of the product. */
  code?: string
}

/** What a scan has found when it could not finish. The next one goes on from there. */
export interface CatalogProgress {
  rows: ScannedProduct[]
  /** The ids of the rows whose code is still unknown. */
  unresolved: string[]
  /** The rows cannot prove that a missing product is gone. */
  additive?: boolean
}

export interface CatalogScanContext {
  /** The codes of all products that the catalog lists already, by their ids. */
  known: ReadonlyMap<string, string>
  /** What an earlier scan has left. */
  resume?: CatalogProgress
  /** Keeps what was found so far, in case the application ends. */
  checkpoint: (progress: CatalogProgress) => void
  /** Whether the list may be read page by page, which is slow and many requests. */
  listFallback: boolean
}

/**
 * Reads all products of a store. A plain list is complete: what is not on it is taken for deleted. So a scan that
 * cannot read to the end rejects, or returns its progress.
 */
export type CatalogScan = (
  storeId: string,
  context: CatalogScanContext,
) => Promise<ScannedProduct[] | CatalogProgress>

/**
 * The products of ours in each store, by the supplier's code (`itemKey`), without asking a marketplace. What returns
 * undefined does not know: the store's catalog is not built yet.
 */
export interface RegisteredProducts {
  isBuilt: (storeId: string) => boolean
  lookup: (storeId: string, itemKey: string) => readonly CatalogRow[] | 'absent' | undefined
  /**
   * Whether the store certainly has no such product, so that the marketplace need not be asked. False when the last
   * check is too long ago: another computer may have registered it since.
   */
  isAbsent: (storeId: string, itemKey: string) => boolean
  count: (storeId: string) => number | undefined
  productIds: (storeId: string) => ReadonlySet<string> | undefined
  itemKeys: (storeId: string) => string[] | undefined
  /** The marketplace has accepted a new product. `sentAt`: where that was before the present registration. */
  add: (storeId: string, itemKey: string, row: CatalogRow, sentAt?: number) => void
  /** These products were deleted. Any of their numbers will do. */
  removeIds: (storeId: string, ids: readonly string[]) => void
  /** The marketplace was asked and has no product under this code. Not after a search that failed. */
  removeKey: (storeId: string, itemKey: string) => void
}

/**
 * Returns the numbers under which the catalog lists these items, each with its item. A search by codes may come empty
 * without a fault in sight, so look for what it lacks by these numbers, too.
 */
export function numbersOf(
  catalog: Pick<RegisteredProducts, 'lookup'>,
  storeId: string,
  itemKeys: readonly string[],
): Map<string, string> {
  const numbers = new Map<string, string>()
  for (const itemKey of itemKeys) {
    const listed = catalog.lookup(storeId, itemKey)
    if (!Array.isArray(listed)) continue
    for (const { id, channelNos } of listed) numbers.set(channelNos[0] ?? id, itemKey)
  }
  return numbers
}
