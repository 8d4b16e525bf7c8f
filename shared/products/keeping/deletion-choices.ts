import { isIntegerBetween, isRecord } from '../../base/checks'
import type { DeleteOrder, DeleteRequest } from './deletion-record'

/** The most products that one deletion picks. */
export const MAX_DELETE_COUNT = 1000

export const PRODUCT_DELETE_ORDERS: Readonly<Record<DeleteOrder, string>> = {
  oldest: '오래된 순',
  'sold-out': '품절 우선',
}

/** This many of the most visited products are kept, by their visits in this many days. */
export const POPULAR_KEEP = 30
export const VISIT_DAYS = 180

export const validDeleteRequest = (value: unknown): value is DeleteRequest =>
  isRecord(value) &&
  isIntegerBetween(value.count, 1, MAX_DELETE_COUNT) &&
  typeof value.order === 'string' &&
  Object.hasOwn(PRODUCT_DELETE_ORDERS, value.order)
