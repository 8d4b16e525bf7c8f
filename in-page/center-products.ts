import { isRecord } from '../shared/base/checks'
import type { CenterProductRow } from '../shared/products/center/center-product'
import { PRODUCT_SEARCH, productListHeaders, searchBody } from '../shared/smartstore/product-search'
import { request } from './center-request'

/** A row of the center's product list. */
export interface ListedProduct extends CenterProductRow {
  accountId: string
  registeredAt: number
  price?: number
  category?: string
  sellerManagementCode?: string
}

export interface ProductSearch {
  productStatusTypes: readonly string[]
  /** Channel numbers, joined by commas. */
  searchKeyword?: string
  page: number
  size: number
}

const send = (method: string, url: string, body: object) =>
  request(url, { method, headers: productListHeaders(location.origin), body: JSON.stringify(body) })

/** Reads a page of the product list. Of the products only what we use leaves the page. */
export const searchProducts = async (search: ProductSearch) =>
  listedProducts(await send('POST', PRODUCT_SEARCH, searchBody(search)))

export function listedProducts(answer: unknown): { total: number; rows: ListedProduct[] } {
  const { content, total } = isRecord(answer) ? answer : {}
  if (!Array.isArray(content) || typeof total !== 'number') throw new Error('상품 목록 응답 형식 오류')
  return { total, rows: content.map(productIn) }
}

const textIn = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : ''

function productIn(row: unknown): ListedProduct {
  const found: Record<string, unknown> = isRecord(row) ? row : {}
  const { sellerManagementCode, salePrice, wholeCategoryName, newCumulativeSaleCount: sales } = found
  const registeredAt = Date.parse(textIn(found.regDate))
  return {
    id: textIn(found.id),
    channelNos: channelNosIn(found),
    name: textIn(found.productName),
    status: textIn(found.productStatusType),
    stockQuantity: Number(found.stockQuantity) || 0,
    accountId: textIn(found.accountId),
    // The oldest products are deleted first, so one without a date counts as new.
    registeredAt: Number.isNaN(registeredAt) ? Date.now() : registeredAt,
    // What is no number may stand for sales.
    saleCount: sales === undefined || sales === null ? null : finite(sales, 1),
    subscription: Boolean(found.subscriptionType),
    ...(typeof sellerManagementCode === 'string' && { sellerManagementCode }),
    ...(typeof salePrice === 'number' && { price: salePrice }),
    ...(wholeCategoryName ? { category: textIn(wholeCategoryName) } : {}),
  }
}

const finite = (value: unknown, otherwise: number) => {
  const number = Number(value)
  return Number.isFinite(number) ? number : otherwise
}

function channelNosIn({
  storefarmChannelProductNo,
  channelProductDisplayStatusTypes,
  singleChannelProducts,
}: Record<string, unknown>): string[] {
  const more = [channelProductDisplayStatusTypes, singleChannelProducts]
    .flatMap((list): unknown[] => (Array.isArray(list) ? list : []))
    .map((entry) => (isRecord(entry) ? entry.channelProductNo : undefined))
  return [...new Set([storefarmChannelProductNo, ...more].map(textIn))].filter((number) => number !== '')
}

/** Starts to delete these products for good. Returns the center's answer as it is. */
export const startDelete = (ids: readonly string[]): Promise<unknown> =>
  send('PATCH', '/api/products/bulk-update?_action=updateProductStatusType', {
    productNos: ids.map(Number),
    productStatusType: 'DELETE',
    productBulkUpdateType: 'DELETE',
  })

/** How often each product was looked at, the most visited first. Returns the center's answer as it is. */
export const readVisits = (days: { startDate: string; endDate: string }): Promise<unknown> =>
  request('/api/v1/seller-insight/store-analytics/metrics/query', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({
      expandChannelProducts: false,
      reportType: 'VISIT',
      dimensionType: 'CHNL_PROD',
      dimensionKey: 'ALL',
      searchType: 'COUNT',
      ...days,
      interval: 'TOTAL',
      page: 0,
      size: 100,
      sortField: 'VISIT_COUNT',
      sortDirection: 'DESC',
    }),
  })

/** What has become of the last change to many products. Undefined before the first one. */
export const readBulkProgress = (): Promise<unknown> =>
  request('/api/products/bulk-update?_action=getBulkUpdateProgressResult')
