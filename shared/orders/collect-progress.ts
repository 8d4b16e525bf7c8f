import type { StoreListRow } from '../stores/store-record'
import type { CollectProgress, CollectStoreRow } from './collect-progress-record'

type ReadStore = Pick<StoreListRow, 'storeId' | 'title' | 'marketplaceType'>

/**
 * Tracks the progress of collections: how far each store is, and when all will be finished. If a method returns true,
 * something has changed, and the owner publishes a new `view`.
 */
export class CollectProgressTracker {
  #current: CollectProgress | undefined
  /** How long the last successful reading of each store took. Kept between collections. */
  readonly #durations = new Map<string, number>()

  get running(): boolean {
    return this.#current !== undefined && this.#current.phase !== 'done'
  }

  begin(stores: readonly ReadStore[], full: boolean, now: number): void {
    this.#current = {
      startedAt: now,
      full,
      phase: 'stores',
      stores: stores.map(({ storeId, title, marketplaceType }) => ({
        storeId,
        title,
        market: marketplaceType,
        state: 'queued',
      })),
    }
  }

  /** Call it again when reading really starts. Otherwise the time spent waiting would count as reading time. */
  collecting(storeId: string, now: number): boolean {
    const row = this.#current?.phase === 'stores' ? this.#openRow(storeId) : undefined
    if (row === undefined) return false
    const changed = row.state === 'queued'
    row.state = 'collecting'
    row.startedAt = now
    return changed
  }

  result(storeId: string, state: string, count: number, now: number): boolean {
    const row = this.#openRow(storeId)
    if (row === undefined) return false
    row.finishedAt = now
    if (state === 'ok') {
      row.state = 'done'
      row.count = count
      if (row.startedAt !== undefined) this.#durations.set(storeId, Math.max(0, now - row.startedAt))
    } else {
      row.state = state === 'skipped' ? 'skipped' : 'error'
    }
    return true
  }

  ownerclan(): boolean {
    if (this.#current?.phase !== 'stores') return false
    this.#current.phase = 'ownerclan'
    return true
  }

  finish(now: number): CollectProgress | undefined {
    const progress = this.#current
    if (progress !== undefined && progress.phase !== 'done') {
      for (const row of progress.stores.filter(isOpen)) {
        row.state = row.state === 'collecting' ? 'error' : 'skipped'
        row.finishedAt = now
      }
      progress.phase = 'done'
      progress.finishedAt = now
    }
    return this.view(now)
  }

  /** Returns a copy that later changes do not affect. */
  view(now: number): CollectProgress | undefined {
    if (this.#current === undefined) return undefined
    const estimatedEndAt = this.#estimateEnd(this.#current, now)
    return {
      ...this.#current,
      stores: this.#current.stores.map((row) => ({ ...row })),
      ...(estimatedEndAt === undefined ? {} : { estimatedEndAt }),
    }
  }

  reset(): void {
    this.#current = undefined
  }

  /** Stores are read one after another. If one was never read successfully, the end cannot be estimated. */
  #estimateEnd({ phase, stores }: CollectProgress, now: number): number | undefined {
    const open = stores.filter(isOpen)
    if (phase !== 'stores' || open.length === 0) return undefined
    let left = 0
    for (const { storeId, state, startedAt } of open) {
      const duration = this.#durations.get(storeId)
      if (duration === undefined) return undefined
      const spent = state === 'collecting' && startedAt !== undefined ? now - startedAt : 0
      left += Math.max(0, duration - spent)
    }
    return now + left
  }

  #openRow(storeId: string): CollectStoreRow | undefined {
    return this.#current?.stores.find((row) => row.storeId === storeId && isOpen(row))
  }
}

const isOpen = ({ state }: CollectStoreRow): boolean => state === 'queued' || state === 'collecting'
