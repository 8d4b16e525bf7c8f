import { isRecord, recordOf } from '../../shared/base/checks'
import type { OwnerclanOrder } from '../../shared/ownerclan/purchase-record'
import { checkContract } from '../diagnostics/contracts'
import { dataIn, errorsIn, errorText } from './answer'
import * as documents from './documents'
import type { OwnerclanCall } from './exchange'

const PAGE_SIZE = 100
const MAX_PAGES = 10

export interface OrderList {
  orders: OwnerclanOrder[]
  /** There may be more purchases than these. */
  truncated: boolean
}

type Send = (call: OwnerclanCall) => Promise<unknown>

/** Reads the list page by page. Only a failure of the first page is thrown. */
export async function findOrders(send: Send, from: number, to: number): Promise<OrderList> {
  const orders: OwnerclanOrder[] = []
  let after: string | undefined
  for (let page = 1; page <= MAX_PAGES; page++) {
    let answer: unknown
    try {
      // oxlint-disable-next-line no-await-in-loop -- each page names the next
      answer = await send(pageOf(from, to, { after, pages: true }))
    } catch (error) {
      if (page === 1) throw error
      return { orders, truncated: true }
    }
    const errors = errorsIn(answer)
    if (page === 1 && errors?.some((error) => /pageInfo|endCursor/.test(errorText(error)))) {
      return withoutPages(send, from, to)
    }
    const list = dataIn(answer, 'allOrders')
    if (errors !== undefined || !isRecord(list) || !Array.isArray(list.edges)) {
      return { orders, truncated: true }
    }
    orders.push(...nodesOf(list.edges))
    const { hasNextPage, endCursor } = recordOf(list.pageInfo)
    if (!hasNextPage) return { orders, truncated: !isRecord(list.pageInfo) }
    if (typeof endCursor !== 'string' || endCursor === '' || endCursor === after || list.edges.length === 0) {
      return { orders, truncated: true }
    }
    after = endCursor
  }
  return { orders, truncated: true }
}

/** Asks an older interface, which knows no pages. */
async function withoutPages(send: Send, from: number, to: number): Promise<OrderList> {
  try {
    const answer = await send(pageOf(from, to, { pages: false }))
    const { edges } = recordOf(dataIn(answer, 'allOrders'))
    if (errorsIn(answer) === undefined) {
      const orders = Array.isArray(edges) ? nodesOf(edges) : []
      return { orders, truncated: !Array.isArray(edges) || edges.length >= PAGE_SIZE }
    }
  } catch {
    // Told as an incomplete list.
  }
  return { orders: [], truncated: true }
}

const pageOf = (from: number, to: number, options: { after?: string; pages: boolean }): OwnerclanCall => ({
  body: { query: documents.allOrders(from, to, options) },
  check(answer, status) {
    if (errorsIn(answer) === undefined && isRecord(answer)) {
      checkContract(answer, 'ownerclan', 'orders', 'allOrders', status)
    }
  },
})

/** Each node was seen to be a record. Who reads its fields expects any of them to be missing. */
const nodesOf = (edges: unknown[]): OwnerclanOrder[] => edges.map((edge) => recordOf(recordOf(edge).node))
