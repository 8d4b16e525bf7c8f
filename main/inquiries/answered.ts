import { SECOND } from '../../shared/base/time'
import { sortInquiries } from '../../shared/inquiries/inquiry-list'
import type { AnsweredInquiries } from '../../shared/inquiries/inquiry-record'
import type { CollectorStore } from '../../shared/stores/store-record'
import type { Clock } from '../base/clock'
import type { InquiryProgress, ReadInquiry } from '../market/market-inquiries'

/** So long a question for them waits. What has been read by then is its answer. */
const PART_MS = 10 * SECOND

interface AnsweredDeps {
  clock: Pick<Clock, 'now' | 'after'>
  listStores: () => Promise<readonly CollectorStore[]>
  read: (store: CollectorStore, signal: AbortSignal, progress: InquiryProgress) => Promise<ReadInquiry[]>
}

interface Reading {
  signal: AbortSignal
  began: number
  isRunning: boolean
  stores: AnsweredInquiries['stores']
  found: Map<string, readonly ReadInquiry[]>
  ended: Promise<void>
}

/** Reads what was answered in the last seven days, all stores one after another. With hundreds of answers it takes minutes. */
export class AnsweredReader {
  /** Only in memory, because it is what customers wrote. */
  #last: Reading | undefined

  constructor(private readonly deps: AnsweredDeps) {}

  forget() {
    this.#last = undefined
  }

  /** `since`: the `collectedAt` of a part that has come before, to get the others. Without it everything is read anew. */
  async get(signal: AbortSignal | undefined, since?: number): Promise<AnsweredInquiries> {
    const { clock } = this.deps
    if (signal === undefined) return { running: false, stores: [], inquiries: [], collectedAt: clock.now() }
    const last = this.#last?.signal === signal ? this.#last : undefined
    const reading = last && (last.isRunning || last.began === since) ? last : this.#begin(signal)
    let cancel = () => {}
    const isTime = new Promise<void>((resolve) => {
      cancel = clock.after(PART_MS, resolve)
    })
    await Promise.race([reading.ended, isTime]).finally(cancel)
    const inquiries = [...reading.found.values()].flat().map(({ inquiry }) => inquiry)
    return {
      running: reading.isRunning,
      stores: [...reading.stores],
      inquiries: sortInquiries(inquiries, clock.now()),
      collectedAt: reading.began,
    }
  }

  #begin(signal: AbortSignal): Reading {
    const reading: Reading = {
      signal,
      began: this.deps.clock.now(),
      isRunning: true,
      stores: [],
      found: new Map(),
      ended: Promise.resolve(),
    }
    reading.ended = this.#readAll(reading).finally(() => {
      reading.isRunning = false
    })
    // Nobody may wait for it by then.
    reading.ended.catch(() => {})
    this.#last = reading
    return reading
  }

  /** A store that fails does not keep the others from it. */
  async #readAll({ signal, stores, found }: Reading) {
    for (const store of await this.deps.listStores()) {
      if (signal.aborted) return
      const { storeId, title } = store
      const take: InquiryProgress = (read) => void found.set(storeId, [...read])
      try {
        take(await this.deps.read(store, signal, take))
        stores.push({ storeId, title, state: 'ok' })
      } catch {
        stores.push({ storeId, title, state: 'error', message: '최근 답변을 가져오지 못했습니다.' })
      }
    }
  }
}
