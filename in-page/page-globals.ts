/* oxlint-disable no-underscore-dangle -- marks these names as ours, among those of the page */

import type { ContractEvent } from './contract-hook'

/** What our scripts leave in a marketplace's page for one another. It lives as long as the document. */
interface PageGlobals {
  fetch: typeof fetch
  /** The queue of the page's requests. `last` is when the latest goes out, in the time of `performance.now()`. */
  __kovelaPace?: { gap: number; last: number }
  /** The page's own `fetch`, past the queue. */
  __kovelaDirectFetch?: typeof fetch
  __kovelaPacedFetch?: typeof fetch
  /** Set by the contract checks, for requests whose answers they leave alone. */
  __kovelaRawFetch?: typeof fetch
  __kovelaRawPaced?: boolean
  /** The latest answer that may be a block. */
  __kovelaBlocked?: { status: number; text: string }
  /** Set once the contract checks watch this document. */
  __kovelaDiagFetch?: boolean
  __kovelaDiagEvents?: ContractEvent[]
  /** Capabilities that have answered well, one entry an answer. */
  __kovelaDiagOk?: string[]
}

export const page: PageGlobals = globalThis
