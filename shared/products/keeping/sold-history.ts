import { DAY, HOUR } from '../../base/time'

/*
 * Which products of a store have sold in the last two years. They are never deleted, so the history counts only when it
 * has no gap. The center answers for half a year at a time and remembers two.
 */

const SOLD_HISTORY_DAYS = 730
const ORDER_WINDOW_DAYS = 180
/** Payments may reach the center's index late, so the last day is always read again. */
const HISTORY_OVERLAP = DAY

export interface SoldHistory {
  accountId: string
  /** The time that was read without a gap. */
  coveredFrom: number
  coveredTo: number
  /** The products that have sold, with the time of their last order. */
  products: ReadonlyMap<string, number>
}

export interface TimeWindow {
  from: number
  to: number
}

/** The history must reach back at least to this time. */
export const historyFloor = (now: number): number => now - SOLD_HISTORY_DAYS * DAY + HOUR

/** Returns what a new reading may go on from. */
export function resumableHistory(
  history: SoldHistory | undefined,
  accountId: string,
  now: number,
): SoldHistory | undefined {
  if (history?.accountId !== accountId) return undefined
  // The clock was ahead when this was written. What has sold stays sold, but all of the time must be read again.
  return history.coveredTo > now ? { ...history, coveredFrom: 0, coveredTo: 0 } : history
}

/**
 * The times that are still to be read. There is always at least one. They end a day after `now`: the computer's clock may
 * be hours behind, and what has sold since must not be missed.
 */
export function historyWindows(history: SoldHistory | undefined, now: number): TimeWindow[] {
  const floor = historyFloor(now)
  const resumed = (history?.coveredTo ?? 0) - HISTORY_OVERLAP
  const windows: TimeWindow[] = []
  const end = now + DAY
  let from = resumed >= floor ? resumed : floor
  while (from < end) {
    const to = Math.min(from + ORDER_WINDOW_DAYS * DAY, end)
    windows.push({ from, to })
    from = to
  }
  return windows
}

interface SoldWindow extends TimeWindow {
  accountId: string
  /** When the reading began. Nothing later counts as read. */
  startedAt: number
  orders: readonly { productNo: string; orderedAt: number }[]
}

/** Returns a new history with the orders of one more window. */
export function mergeSoldWindow(
  history: SoldHistory | undefined,
  { accountId, startedAt, orders, ...window }: SoldWindow,
): SoldHistory {
  const [from, to] = [Math.min(window.from, startedAt), Math.min(window.to, startedAt)]
  const base =
    history?.accountId === accountId
      ? history
      : { accountId, coveredFrom: from, coveredTo: from, products: new Map<string, number>() }
  const products = new Map(base.products)
  for (const { productNo, orderedAt } of orders) {
    if (/^\d+$/.test(productNo)) {
      products.set(productNo, Math.max(products.get(productNo) ?? 0, orderedAt))
    }
  }
  const coveredFrom = from > base.coveredTo ? from : Math.min(base.coveredFrom, from)
  return { accountId, coveredFrom, coveredTo: Math.max(base.coveredTo, to), products }
}

/** Whether the history may decide what is deleted. `startedAt` is when its last reading began. */
export const historyComplete = (history: SoldHistory, accountId: string, startedAt: number): boolean =>
  history.accountId === accountId &&
  history.coveredFrom <= historyFloor(startedAt) + DAY &&
  history.coveredTo >= startedAt
