import { isIntegerBetween, isRecord } from '../../../shared/base/checks'
import type { ProductEnrichment } from '../../../shared/products/naver/enrichment'
import { isItemKey } from '../../../shared/products/seller-code'
import type { Clock } from '../../base/clock'
import { StoreLists } from '../../market/products/store-lists'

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

interface ListOptions {
  folder: string
  clock: Pick<Clock, 'now'>
}

const damaged = {
  area: 'smartstore',
  code: 'ENRICH_QUEUE_CORRUPT',
  message: '손상된 상품 보강 대기열을 보존했습니다',
} as const

export const enrichmentQueue = (options: ListOptions) =>
  new StoreLists({ ...options, damaged, isItem: isQueued })
export const sentProducts = (options: ListOptions) => new StoreLists({ ...options, damaged, isItem: isSent })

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
