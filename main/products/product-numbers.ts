import { isRecord } from '../../shared/base/checks'
import { HOUR, MINUTE } from '../../shared/base/time'
import type { ProductCounts, ProductStatusCounts } from '../../shared/products/keeping/counts'
import type { Clock } from '../base/clock'
import { Emitter } from '../base/events'
import { readState, writeState } from '../base/state-file'
import type { ProductNumbers, ProductNumbersCache } from '../market/orders/market-orders'

const INTERVAL_MS = 6 * HOUR
/** For stores whose numbers were never read. */
const EMPTY_RETRY_MS = 30 * MINUTE

interface Entry extends ProductNumbers {
  attemptedAt: number
  /** When one of the two was last read. */
  fetchedAt?: number
  /** How many of the counted products our catalog did not list. */
  unlisted?: number
  /** When there were more of these than before. */
  grownAt?: number
}

interface KeptProductNumbersDeps {
  file: string
  clock: Pick<Clock, 'now'>
  /** How many products of the store our catalog lists. Undefined when it doesn't know, or while they are being changed. */
  listed: (storeId: string) => number | undefined
}

/** Remembers how many products each store has, so that not every collection of orders counts them. */
export class KeptProductNumbers implements ProductNumbersCache {
  readonly #entries: Map<string, Entry>
  readonly #changedAt = new Map<string, number>()
  readonly #counted = new Emitter<{ storeId: string; statuses: ProductStatusCounts }>()
  /** A marketplace has counted the products of a store, and nobody changes them. */
  readonly onCounted = this.#counted.on

  constructor(private readonly deps: KeptProductNumbersDeps) {
    const reading = readState(deps.file, entriesIn)
    this.#entries = reading.state === 'read' ? reading.content : new Map()
  }

  due(storeId: string): boolean {
    const entry = this.#entries.get(storeId)
    if (entry === undefined || entry.attemptedAt < (this.#changedAt.get(storeId) ?? 0)) return true
    const age = this.deps.clock.now() - entry.attemptedAt
    const isEmpty = !entry.productCounts && !entry.productStatuses
    // In the future, when the clock was set back.
    return age < 0 || age >= (isEmpty ? EMPTY_RETRY_MS : INTERVAL_MS)
  }

  /** A person has registered or deleted products, and will look at the numbers. */
  changedByHand(storeId: string, at: number) {
    this.#changedAt.set(storeId, at)
  }

  /** When the numbers last showed products that were not registered here. */
  readonly registeredElsewhereAt = (storeId: string): number | undefined =>
    this.#entries.get(storeId)?.grownAt

  carry(storeId: string, read?: ProductNumbers): ReturnType<ProductNumbersCache['carry']> {
    if (read) this.#record(storeId, read)
    const { productCounts, productStatuses, fetchedAt } = this.#entries.get(storeId) ?? {}
    return {
      ...(productCounts && { productCounts }),
      ...(productStatuses && { productStatuses }),
      ...(fetchedAt !== undefined && { productCountsAt: fetchedAt }),
    }
  }

  #record(storeId: string, { productCounts, productStatuses }: ProductNumbers) {
    const now = this.deps.clock.now()
    const before = this.#entries.get(storeId)
    const unlisted = this.#unlisted(storeId, productStatuses) ?? before?.unlisted
    this.#entries.set(storeId, {
      ...before,
      ...(unlisted !== undefined && { unlisted }),
      ...(Number(unlisted) > Number(before?.unlisted) && { grownAt: now }),
      attemptedAt: now,
      ...(productCounts && { productCounts }),
      ...(productStatuses && { productStatuses }),
      ...((productCounts || productStatuses) && { fetchedAt: now }),
    })
    try {
      writeState(this.deps.file, { version: 1, stores: Object.fromEntries(this.#entries) })
    } catch {
      // They are only counted once more after the next start.
    }
    // What is being deleted is first taken off sale.
    if (productStatuses && this.deps.listed(storeId) !== undefined) {
      this.#counted.emit({ storeId, statuses: productStatuses })
    }
  }

  #unlisted(storeId: string, statuses: ProductStatusCounts | undefined): number | undefined {
    const listed = this.deps.listed(storeId)
    if (statuses === undefined || listed === undefined) return undefined
    // Taking a product off sale for good removes it from the catalog, but not always from the marketplace.
    return statuses.total - (statuses.suspension ?? 0) - listed
  }
}

function entriesIn(json: unknown): Map<string, Entry> {
  const { version, stores } = isRecord(json) ? json : {}
  if (version !== 1 || !isRecord(stores)) throw new Error('not a list of numbers')
  return new Map(
    Object.entries(stores).flatMap(([storeId, entry]) => (isEntry(entry) ? [[storeId, entry]] : [])),
  )
}

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

const areCounts = (value: unknown): value is ProductCounts & ProductStatusCounts =>
  isRecord(value) && Object.values(value).every(isNumber)

const isEntry = (value: unknown): value is Entry =>
  isRecord(value) &&
  isNumber(value.attemptedAt) &&
  [value.fetchedAt, value.unlisted, value.grownAt].every((at) => at === undefined || isNumber(at)) &&
  [value.productCounts, value.productStatuses].every((counts) => counts === undefined || areCounts(counts))
