import { MINUTE } from '../../../shared/base/time'
import type { OrderLine } from '../../../shared/orders/order-line'
import { withoutPrefix } from '../../../shared/products/seller-code'
import type { SoldHistory } from '../sold-history'

/** Orders are collected every hour. Whatever is older proves nothing about today. */
const FRESH_MS = 75 * MINUTE

interface SaleProofOptions {
  storeId: string
  /** What the store's collections have found. */
  history: SoldHistory | undefined
  /** The orders as they are now. */
  orders: () => readonly OrderLine[]
  now: () => number
}

/**
 * Tells whether a product has ever sold, from what the collections of orders have seen: 1 if it has, 0 if it certainly has
 * not, and null if nobody knows. Some marketplaces don't say it themselves.
 */
export function saleProof({ storeId, history, orders, now }: SaleProofOptions) {
  // The same product may have been registered with and without our prefix.
  const soldBefore = new Set(history?.soldCodes.map(withoutPrefix))
  let seen: { lines: readonly OrderLine[]; codes: ReadonlySet<string> } | undefined
  const soldNow = () => {
    const lines = orders()
    if (seen?.lines !== lines) seen = { lines, codes: codesIn(lines, storeId) }
    return seen.codes
  }
  const provenSince = (registeredAt: number) => {
    const time = now()
    const isFresh = (at: number) => at >= time - FRESH_MS
    return (
      history !== undefined &&
      history.lastCollectionOk &&
      history.coveredFrom > 0 &&
      registeredAt >= history.coveredFrom &&
      registeredAt <= time &&
      isFresh(history.coveredTo) &&
      isFresh(history.lastCollectedAt) &&
      history.lastCollectedAt <= time
    )
  }
  /** `registeredAt` is 0 when it is unknown. */
  return (code: string | undefined, registeredAt: number): 0 | 1 | null => {
    if (!code) return null
    if (soldBefore.has(withoutPrefix(code)) || soldNow().has(withoutPrefix(code))) return 1
    return provenSince(registeredAt) ? 0 : null
  }
}

const codesIn = (lines: readonly OrderLine[], storeId: string) =>
  new Set(
    lines.flatMap((line) =>
      line.storeId === storeId && line.sellerProductCode && line.productOrderStatus !== 'CANCELED'
        ? [withoutPrefix(line.sellerProductCode)]
        : [],
    ),
  )
