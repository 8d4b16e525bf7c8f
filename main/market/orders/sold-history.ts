import { areTexts, isRecord } from '../../../shared/base/checks'
import { DAY } from '../../../shared/base/time'
import { type DayRange, lastYearRanges, startOfDay } from '../../../shared/orders/reading/day-ranges'
import { LOOKBACK_DAYS } from '../../../shared/orders/snapshot'
import type { Clock } from '../../base/clock'
import { moveAside, readState, stateFileOf, writeState } from '../../base/state-file'

/**
 * Which of a store's products have ever sold. That a product has not sold is known only while the last collection went
 * well, and only for products that are not older than `coveredFrom`. Products are deleted on the strength of it.
 */
export interface SoldHistory {
  /** The seller's product codes. They only ever get more. */
  soldCodes: string[]
  /** Since when all orders were looked at, without a gap. 0 while that is not known. */
  coveredFrom: number
  /** When the latest collection began that looked at all of them. */
  coveredTo: number
  /** When the last good collection ended. */
  lastCollectedAt: number
  lastCollectionOk: boolean
  /** The whole last year was looked at. */
  backfilled?: boolean
}

interface SoldHistoriesDeps {
  clock: Pick<Clock, 'now'>
  /** One for each marketplace. */
  folder: string
}

/** The sold products of one marketplace's stores, a file for each store. */
export class SoldHistories {
  constructor(private readonly deps: SoldHistoriesDeps) {}

  /** Undefined when the store has none. Throws when it can't be read now. */
  read(storeId: string): SoldHistory | undefined {
    const file = this.#fileOf(storeId)
    const reading = readState(file, historyIn)
    if (reading.state === 'unreadable') throw reading.error
    if (reading.state === 'damaged') moveAside(file, this.deps.clock.now())
    return reading.state === 'read' ? reading.content : undefined
  }

  /** Call it when a collection of the store begins, before its first request. What was proven before counts no more. */
  begin(storeId: string): SoldRecord {
    const known = this.read(storeId)
    return new SoldRecord(
      known ?? { soldCodes: [], coveredFrom: 0, coveredTo: 0, lastCollectedAt: 0, lastCollectionOk: false },
      { now: () => this.deps.clock.now(), save: (history) => writeState(this.#fileOf(storeId), history) },
    )
  }

  /** Call it when a collection has ended without a result, even if it never began. */
  withdraw(storeId: string) {
    const history = this.read(storeId)
    if (history?.lastCollectionOk) writeState(this.#fileOf(storeId), { ...history, lastCollectionOk: false })
  }

  #fileOf(storeId: string): string {
    return stateFileOf(this.deps.folder, storeId)
  }
}

/** Writes down what one collection of a store finds. Every function throws when the file can't be written. */
export class SoldRecord {
  readonly #codes: Set<string>
  readonly #startedAt: number
  #history: SoldHistory

  constructor(
    known: SoldHistory,
    private readonly deps: { now: () => number; save: (history: SoldHistory) => void },
  ) {
    this.#startedAt = deps.now()
    this.#codes = new Set(known.soldCodes)
    this.#history = known
    this.#save({ lastCollectionOk: false })
  }

  /** Call it with the products of every page that was read, except those of cancelled orders. */
  add(codes: Iterable<string>) {
    const before = this.#codes.size
    for (const code of codes) this.#codes.add(code)
    if (this.#codes.size > before) this.#save({})
  }

  /**
   * Looks at the whole last year when that was never done, or when the collections have left a gap. `read` reads one
   * range completely, and calls `add`.
   */
  async fillGap(read: (range: DayRange) => Promise<void>) {
    const { backfilled, coveredTo } = this.#history
    const uncovered = this.#startedAt - coveredTo
    // Covered until a time that is yet to come: the clock was wrong, so nobody knows until when.
    if (backfilled === true && uncovered >= 0 && uncovered <= LOOKBACK_DAYS * DAY) return
    this.#save({ backfilled: false })
    for (const range of lastYearRanges(this.#startedAt)) {
      // The newest first, so that what is covered has no gap.
      await read(range)
      this.#save({ coveredFrom: startOfDay(range.startDate), coveredTo: this.#startedAt })
    }
    this.#history = { ...this.#history, backfilled: true }
  }

  /** Call it when the collection has read everything. */
  finish() {
    this.#save({
      lastCollectedAt: this.deps.now(),
      coveredTo: this.#startedAt,
      lastCollectionOk: true,
    })
  }

  #save(change: Partial<SoldHistory>) {
    this.#history = { ...this.#history, ...change, soldCodes: [...this.#codes] }
    this.deps.save(this.#history)
  }
}

function historyIn(json: unknown): SoldHistory {
  if (!isRecord(json)) throw new Error('not a record')
  const { soldCodes, coveredFrom, coveredTo, lastCollectedAt, lastCollectionOk, backfilled } = json
  if (!areTexts(soldCodes) || typeof lastCollectionOk !== 'boolean') throw new Error('not a history')
  return {
    soldCodes,
    coveredFrom: time(coveredFrom),
    coveredTo: time(coveredTo),
    lastCollectedAt: time(lastCollectedAt),
    lastCollectionOk,
    ...(typeof backfilled === 'boolean' && { backfilled }),
  }
}

function time(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) throw new Error('not a time')
  return value
}
