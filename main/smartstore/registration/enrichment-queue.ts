import { isIntegerBetween, isRecord } from '../../../shared/base/checks'
import type { ProductEnrichment } from '../../../shared/products/naver/enrichment'
import { isSentProduct, StoreLists, type StoreListsPlace } from '../../market/products/store-lists'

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

const damaged = {
  area: 'smartstore',
  code: 'ENRICH_QUEUE_CORRUPT',
  message: '손상된 상품 보강 대기열을 보존했습니다',
} as const

export const enrichmentQueue = (options: StoreListsPlace) =>
  new StoreLists({ ...options, damaged, isItem: isQueued })
export const sentProducts = (options: StoreListsPlace) =>
  new StoreLists({ ...options, damaged, isItem: isSent })

const isEnrichment = (value: unknown) =>
  isRecord(value) && Array.isArray(value.sellerTags) && Array.isArray(value.attributes)

const isQueued = (value: unknown): value is EnrichQueueItem =>
  isRecord(value) &&
  typeof value.originProductNo === 'string' &&
  isProductNo(value.originProductNo) &&
  isIntegerBetween(value.tries, 0, Number.MAX_SAFE_INTEGER) &&
  isEnrichment(value.enrichment)

const isSent = (value: unknown): value is SentProduct =>
  isSentProduct(value) && isEnrichment(value.enrichment)
