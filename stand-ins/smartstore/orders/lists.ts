/*
 * Serves the two order lists of the center as GraphQL queries, and answers other queries with an
 * error. Both lists take the same path: ordersFor checks the store and fetches its orders, the
 * handler filters and arranges them, and pageOf applies the time range and cuts out a page. The
 * handlers treat the book's order as newest first and reverse it for oldest first.
 */
import { DAY } from '../../../shared/base/time'
import { type Call, type Site, json } from '../../server'
import { channelOf } from '../center-login'
import { type Query, answerQuery } from '../graphql'
import type { Visitor } from '../sessions'
import { type Order, type OrderKind, isClaimed } from '../../orders/order'
import type { OrderBook } from '../../orders/order-book'
import { deliveryRow, deliveryStatus, orderRow } from './rows'

interface ListArguments {
  merchantNo: string
  serviceType: string
  rangeType?: 'PAY_COMPLETED' | 'ORDERED'
  dateRange_from?: string
  dateRange_to?: string
  paging_page?: number
  paging_size?: number
  sort_type?: 'RECENTLY_ORDER_YMDT'
  sort_direction?: 'ASC' | 'DESC'
}

interface OrderArguments extends ListArguments {
  sellerOrderSearchTypes: (OrderKind | 'ARRIVAL_GUARANTEE')[]
}

interface DeliveryArguments extends ListArguments {
  orderStatus?: string
  detailedOrderStatus?: 'ALL' | 'NO_CLAIM'
}

const LONGEST_RANGE = 190 * DAY
const OLDEST = 731 * DAY

/** One page of the orders that were paid in the requested time; for unpaid ones the time of the order counts. */
function pageOf(orders: readonly Order[], asked: ListArguments, mostRows: number) {
  const { rangeType, dateRange_from: from, dateRange_to: to } = asked
  const { paging_page: page = 1, paging_size: size = 10 } = asked
  // Both ends have to be milliseconds in exactly 13 digits. A missing one becomes an empty text
  // and fails the same test.
  if (!rangeType || !/^\d{13}$/.test(from ?? '') || !/^\d{13}$/.test(to ?? '')) {
    throw new Error('조회 기간을 확인해 주세요.')
  }
  if (page < 1 || size < 1 || size > mostRows)
    throw new Error(`한 번에 ${mostRows}건까지 조회할 수 있습니다.`)
  const found = orders.filter(({ paidAt, purchase }) => {
    // With ORDERED the time of the order counts even for paid ones. Both ends of the range are
    // included.
    const time = (rangeType === 'PAY_COMPLETED' ? paidAt : undefined) ?? purchase.orderedAt
    return time >= Number(from) && time <= Number(to)
  })
  // Pages count from 1: with size 10, page 2 holds the rows at index 10 to 19. The totals are
  // taken before the cut, so 25 orders make 3 pages, and a page beyond the last is empty rather
  // than an error.
  return {
    orders: found.slice((page - 1) * size, page * size),
    pagination: { size, totalElements: found.length, page, totalPages: Math.ceil(found.length / size) },
  }
}

/** 주문통합검색 and 발송관리, each with its own filters and its own order of rows when none is asked for. */
export function orderLists(center: Site<Visitor>, book: OrderBook) {
  // Works in two steps: the channel comes from the login, and the arguments are compared with it
  // once the query has been read. A merchantNo of another store is refused even if the same seller
  // owns it.
  const ordersFor = (call: Call<Visitor, Query>) => {
    const { accountId, merchantNo } = channelOf(call)
    return (asked: ListArguments) => {
      if (asked.merchantNo !== merchantNo || asked.serviceType !== 'MP')
        throw new Error('판매자 권한이 없습니다.')
      return book.of(accountId)
    }
  }

  center.on<Query>('POST /o/v3/graphql orderStatus_ForOrderStatus', (call) => {
    const own = ordersFor(call)
    return answerQuery(call, (asked: OrderArguments) => {
      // A missing date becomes NaN, which makes both comparisons false. Such a query passes here
      // and is refused by pageOf.
      const from = Number(asked.dateRange_from)
      if (Number(asked.dateRange_to) - from > LONGEST_RANGE || call.time - from > OLDEST) {
        throw new Error('조회 기간이 올바르지 않습니다.')
      }
      const kinds = asked.sellerOrderSearchTypes
      // An order with guaranteed arrival is found only under ARRIVAL_GUARANTEE, not under its own
      // kind.
      const wanted = own(asked).filter(({ kind, arrivalGuaranteed }) =>
        kinds.includes(arrivalGuaranteed ? 'ARRIVAL_GUARANTEE' : kind),
      )
      // toReversed makes a copy, so the array that was filtered keeps its order.
      const sorted = asked.sort_direction === 'ASC' ? wanted.toReversed() : wanted
      const { orders, pagination } = pageOf(sorted, asked, 300)
      return { elements: orders.map(orderRow), pagination }
    })
  })

  center.on<Query>(
    'POST /o/v3/graphql smartstoreFindDeliveriesByDetailConditions_ForSaleDelivery',
    (call) => {
      const own = ordersFor(call)
      return answerQuery(call, (asked: DeliveryArguments) => {
        const { orderStatus = 'DISPATCH_WAITING', detailedOrderStatus = 'NO_CLAIM' } = asked
        const wanted = own(asked).filter(
          (order) =>
            (orderStatus === 'ALL' || deliveryStatus(order) === orderStatus) &&
            (detailedOrderStatus === 'ALL' || !isClaimed(order)),
        )
        // DESC alone is not enough: without sort_type the list stays oldest first, the opposite of
        // the default in the list above.
        const newestFirst = asked.sort_type !== undefined && asked.sort_direction === 'DESC'
        const { orders, pagination } = pageOf(newestFirst ? wanted : wanted.toReversed(), asked, 100)
        return { elements: orders.map(deliveryRow), pagination }
      })
    },
  )
}

/** For queries that are none of the others. Call it after them. */
export function otherQueries(center: Site<Visitor>) {
  center.on('POST /o/v3/graphql', () => json({ code: 'BAD_REQUEST', message: 'operationName' }, 400))
}
