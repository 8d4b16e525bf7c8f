/* oxlint-disable no-underscore-dangle -- marks these names as ours, among those of the page */

import type { ExportedProduct } from '../shared/products/keeping/product-csv'
import type { ContractEvent } from './contract-hook'

export type Fetch = typeof globalThis.fetch

interface RequestQueue {
  gap: number
  /** When the latest request went out, in the time of `performance.now()`. */
  last: number
  /** Until then the page sends nothing of its own. */
  restsUntil?: number
  waiting: { first: boolean; go: () => void }[]
  timer?: ReturnType<typeof setTimeout>
}

/** What our scripts share in a marketplace's page. It is gone when the page loads another document. */
interface PageGlobals {
  fetch: Fetch
  /** The queue of the page's requests. */
  __kovelaPace?: RequestQueue
  /** The page's own `fetch`, which skips the queue. */
  __kovelaDirectFetch?: Fetch
  __kovelaPacedFetch?: Fetch
  /** Set by the contract checks: a `fetch` whose responses they don't look at. */
  __kovelaRawFetch?: Fetch
  __kovelaRawPaced?: boolean
  /** The latest response that may be a block. */
  __kovelaBlocked?: { status: number; text: string }
  /** True once the contract checks watch this document. */
  __kovelaDiagFetch?: boolean
  __kovelaDiagEvents?: ContractEvent[]
  /** Capabilities whose responses were as expected, one entry for each response. */
  __kovelaDiagOk?: string[]
  /** Products that were read from an export and wait for the main process. */
  __kovelaExported?: ExportedProduct[]
}

export const page: PageGlobals = globalThis
