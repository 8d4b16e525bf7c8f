import { isRecord } from '../shared/base/checks'
import { request } from './center-request'
import { merchantNo } from './merchant-no'
import { type GraphqlQuery, missingRows, ORDER_PAGE_SIZE, orderKinds } from './order-query'

interface SoldOrdersQuestion {
  query: GraphqlQuery
  from: number
  to: number
  /** Counted from 1. */
  firstPage: number
  pages: number
  /** The store's number from an earlier answer. By now the session may work for another store. */
  merchantNo?: string
}

interface SoldOrdersAnswer {
  orders: { productNo: string; orderedAt: number }[]
  /** There are further pages. */
  more: boolean
  /** How many orders the center has counted and not listed. */
  missing: number
  merchantNo: string
}

/** Reads which products were ordered in a time, page by page. Of the orders nothing else leaves the page. */
export async function readSoldOrders(question: SoldOrdersQuestion): Promise<SoldOrdersAnswer> {
  const { query, from, to, firstPage, pages } = question
  const own = question.merchantNo ?? (await merchantNo())
  const variables = {
    merchantNo: own,
    serviceType: 'MP',
    rangeType: 'PAY_COMPLETED',
    dateRange_from: String(from),
    dateRange_to: String(to),
    paging_size: ORDER_PAGE_SIZE,
    sellerOrderSearchTypes: orderKinds,
  }
  const orders: SoldOrdersAnswer['orders'] = []
  let missing = 0
  for (let page = firstPage; page < firstPage + pages; page++) {
    const answer = await request('/o/v3/graphql', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ ...query, variables: { ...variables, paging_page: page } }),
    })
    const { elements, totalPages, pagination } = listIn(answer)
    missing += missingRows(elements, pagination, page)
    orders.push(...elements.map(soldIn))
    if (page >= totalPages) return { orders, more: false, missing, merchantNo: own }
  }
  return { orders, more: true, missing, merchantNo: own }
}

function listIn(answer: unknown) {
  const { errors, data } = isRecord(answer) ? answer : {}
  if (Array.isArray(errors) && errors.length > 0) {
    const [error]: unknown[] = errors
    throw new Error(`주문 이력 조회 오류: ${String(isRecord(error) ? error.message : '').slice(0, 80)}`)
  }
  const list = isRecord(data) ? data.orderStatusList : undefined
  if (!isRecord(list) || !Array.isArray(list.elements) || !isRecord(list.pagination)) {
    throw new Error('주문 응답 형식 오류')
  }
  const totalPages = Number(list.pagination.totalPages)
  // Without it nobody knows where the orders end.
  if (Number.isNaN(totalPages)) throw new Error('주문 응답 형식 오류')
  const elements: unknown[] = list.elements
  return { elements, totalPages, pagination: list.pagination }
}

function soldIn(order: unknown): SoldOrdersAnswer['orders'][number] {
  const { productNo, orderDateTime } = isRecord(order) ? order : {}
  const known = typeof productNo === 'number' || (typeof productNo === 'string' && productNo !== '')
  if (!known) {
    throw new Error('상품번호 없는 주문이 있어 판매 이력을 확정하지 못했습니다. 삭제하지 않았습니다.')
  }
  return { productNo: String(productNo), orderedAt: Number(orderDateTime) || 0 }
}
