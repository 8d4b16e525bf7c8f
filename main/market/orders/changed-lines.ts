import type { MarketplaceType } from '../../../shared/market/marketplace'
import { linesOf } from '../../../shared/orders/actions/eligible-lines'
import { marketActions } from '../../../shared/orders/actions/market-actions'
import type { OrderLine } from '../../../shared/orders/order-line'
import { type DayRange, orderRanges, rangeAround } from '../../../shared/orders/reading/day-ranges'
import { isShipped } from '../../../shared/orders/shipped'
import type { CollectorStore } from '../../../shared/stores/store-record'
import type { ShownAction } from './order-center'

export interface ChangedLines<Market extends MarketplaceType> {
  /** What was sent for them. */
  action: ShownAction<Market>
  storeId: string
  /** As they were read before. */
  lines: readonly OrderLine[]
  now: number
}

/** A row in a list of parcels or cancellations. */
interface ListedChange {
  productOrderNo: string
  /** The line as the row shows it. Undefined when the row is about something earlier. */
  show: (line: OrderLine, store: Pick<CollectorStore, 'storeId' | 'title'>) => OrderLine | undefined
}

/**
 * Finds those of the lines that their marketplace lists as changed. `lists`: reads what has changed in these days, the
 * newest first.
 */
export async function findChanged<Market extends MarketplaceType>(
  { action, storeId, lines, now }: ChangedLines<Market>,
  lists: Record<ShownAction<Market>, (days: DayRange) => Promise<readonly ListedChange[]>>,
): Promise<OrderLine[]> {
  const ordered = lines.map(({ orderedAt }) => orderedAt)
  const isDone = action === 'dispatch' ? isShipped : marketActions[action].isDone
  const around = rangeAround(ordered, now)
  // Parcels are listed by the day of their order. Buyers cancel later, and most requests are approved soon.
  const ranges = action !== 'dispatch' ? orderRanges(now).toReversed() : around ? [around] : []
  const left = linesOf(lines, storeId)
  const found: OrderLine[] = []
  for (const days of ranges) {
    for (const { productOrderNo, show } of await lists[action](days)) {
      const line = left.get(productOrderNo)
      const changed = line && show(line, { storeId, title: line.storeTitle })
      if (changed === undefined) continue
      // The newest row counts, and a list may name a line twice.
      left.delete(productOrderNo)
      if (isDone(changed)) found.push(changed)
    }
    if (left.size === 0) break
  }
  return found
}
