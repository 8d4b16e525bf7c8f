/* oxlint-disable no-underscore-dangle -- the names of page-globals.ts */
import { type Fetch, page } from './page-globals'

/** Marks a request as ours. In the page's queue it goes before those that the marketplace's own page sends. */
const first = { priority: 'high' } as const

/** Scripts for marketplace pages send all their requests with this. */
export const ownFetch: Fetch = (input, options) => page.fetch(input, { ...options, ...first })

/** The same without the contract checks, for responses that may change without harm. */
export const uncheckedFetch: Fetch = (input, options) =>
  (page.__kovelaRawFetch ?? page.fetch)(input, { ...options, ...first })
