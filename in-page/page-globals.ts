/* oxlint-disable no-underscore-dangle -- marks these names as ours, among those of the page */

import type { ContractEvent } from './contract-hook'

/** What our scripts share in a marketplace's page. It is gone when the page loads another document. */
interface PageGlobals {
  fetch: typeof fetch
  /** The queue of the page's requests. `last` is when the latest goes out, in the time of `performance.now()`. */
  __kovelaPace?: { gap: number; last: number }
  /** The page's own `fetch`, which skips the queue. */
  __kovelaDirectFetch?: typeof fetch
  __kovelaPacedFetch?: typeof fetch
  /** Set by the contract checks: a `fetch` whose responses they don't look at. */
  __kovelaRawFetch?: typeof fetch
  __kovelaRawPaced?: boolean
  /** The latest response that may be a block. */
  __kovelaBlocked?: { status: number; text: string }
  /** True once the contract checks watch this document. */
  __kovelaDiagFetch?: boolean
  __kovelaDiagEvents?: ContractEvent[]
  /** Capabilities whose responses were as expected, one entry for each response. */
  __kovelaDiagOk?: string[]
}

export const page: PageGlobals = globalThis
