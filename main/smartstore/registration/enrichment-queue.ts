import { isIntegerBetween, isRecord } from '../../../shared/base/checks'
import type { ProductEnrichment } from '../../../shared/products/naver/enrichment'
import { isItemKey } from '../../../shared/products/seller-code'
import type { Clock } from '../../base/clock'
import { moveAside, readState, stateFileOf, writeState } from '../../base/state-file'
import { diag } from '../../diagnostics/diag'

export const MOST_TRIES = 5

/** A registered product that still waits for its search texts. */
export interface EnrichQueueItem {
  originProductNo: string
  enrichment: ProductEnrichment
  /** With the last try used up the product stays here, and nothing more is done. */
  tries: number
  /** It has been written; only its end is missing here. */
  enriched?: boolean
  lastError?: string
}

/** A product in a form that was sent. Nobody has seen yet whether the center has registered it. */
export interface SentProduct {
  /** The supplier's code. */
  productId: string
  enrichment: ProductEnrichment
  sentAt: number
}

export const isPending = ({ tries }: EnrichQueueItem): boolean => tries < MOST_TRIES
export const isProductNo = (text: string): boolean => /^\d+$/.test(text)

interface StoreListsOptions<Item> {
  /** Keeps a file for each store. */
  folder: string
  clock: Pick<Clock, 'now'>
  isItem: (value: unknown) => value is Item
}

/** A list of products for each store that outlives the application. */
export class StoreLists<Item> {
  constructor(private readonly options: StoreListsOptions<Item>) {}

  /** Throws when the file cannot be read now. */
  read(storeId: string): Item[] {
    const { folder, clock, isItem } = this.options
    const file = stateFileOf(folder, storeId)
    const reading = readState(file, (json) => {
      if (!Array.isArray(json) || !json.every(isItem)) throw new Error('no list of products')
      return json
    })
    if (reading.state === 'unreadable') throw reading.error
    if (reading.state === 'damaged') {
      moveAside(file, clock.now())
      diag.log({
        level: 'warn',
        area: 'smartstore',
        operation: 'product-register',
        storeId,
        code: 'ENRICH_QUEUE_CORRUPT',
        message: '손상된 상품 보강 대기열을 보존했습니다',
      })
    }
    return reading.state === 'read' ? reading.content : []
  }

  save(storeId: string, items: readonly Item[]) {
    writeState(stateFileOf(this.options.folder, storeId), items, { flush: true })
  }
}

type Options = Omit<StoreListsOptions<unknown>, 'isItem'>

export const enrichmentQueue = (options: Options) => new StoreLists({ ...options, isItem: isQueued })
export const sentProducts = (options: Options) => new StoreLists({ ...options, isItem: isSent })

const isEnrichment = (value: unknown) =>
  isRecord(value) && Array.isArray(value.sellerTags) && Array.isArray(value.attributes)

const isQueued = (value: unknown): value is EnrichQueueItem =>
  isRecord(value) &&
  typeof value.originProductNo === 'string' &&
  isProductNo(value.originProductNo) &&
  isIntegerBetween(value.tries, 0, Number.MAX_SAFE_INTEGER) &&
  isEnrichment(value.enrichment)

const isSent = (value: unknown): value is SentProduct =>
  isRecord(value) &&
  typeof value.productId === 'string' &&
  isItemKey(value.productId) &&
  Number.isFinite(value.sentAt) &&
  isEnrichment(value.enrichment)
