import { isIntegerBetween, isRecord } from '../../../shared/base/checks'
import type { St11BulkFix } from '../../../shared/st11/products/bulk-row'
import { isSentProduct, StoreLists, type StoreListsPlace } from '../../market/products/store-lists'

/** A registered product that still lacks what the form could not take. */
export interface St11BulkFixItem {
  prdNo: string
  /** The supplier's code. */
  productId: string
  fix: St11BulkFix
  queuedAt?: number
  /** Failed attempts. */
  tries: number
  lastError?: string
  /** Since when the office has broken down over it. */
  failingSince?: number
}

/** A product in a file that was sent. Nobody has seen yet whether the office has registered it. */
export interface SentProduct {
  productId: string
  fix: St11BulkFix
  /** Its number, where the office had registered it but did not know it a moment later. */
  prdNo?: string
  sentAt: number
}

const damaged = {
  area: 'st11',
  code: 'ST11_BULK_FIX_QUEUE_CORRUPT',
  message: '손상된 11번가 보정 대기열을 보존했습니다',
} as const

export const bulkFixQueue = (options: StoreListsPlace) =>
  new StoreLists({ ...options, damaged, isItem: isQueued })
export const sentProducts = (options: StoreListsPlace) =>
  new StoreLists({ ...options, damaged, isItem: isSent })

const isFix = (value: unknown) =>
  isRecord(value) && typeof value.productName === 'string' && isRecord(value.detail)

const isQueued = (value: unknown): value is St11BulkFixItem =>
  isRecord(value) &&
  typeof value.prdNo === 'string' &&
  typeof value.productId === 'string' &&
  isIntegerBetween(value.tries, 0, Number.MAX_SAFE_INTEGER) &&
  isFix(value.fix)

const isSent = (value: unknown): value is SentProduct => isSentProduct(value) && isFix(value.fix)
