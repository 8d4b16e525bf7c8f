import { type Call, type Site, json } from '../../server'
import { channelOf } from '../center-login'
import { type Query, askedFields, refusedQuery, selected } from '../graphql'
import type { Visitor } from '../sessions'
import type { Order } from './order'
import type { OrderBook } from './order-book'
import { deliveryFields, deliveryRow, orderFields, orderRow } from './rows'

interface ListVariables {
  merchantNo?: unknown
  serviceType?: unknown
  dateRange_from?: unknown
  dateRange_to?: unknown
  paging_page?: unknown
  paging_size?: unknown
  sellerOrderSearchTypes?: unknown
}

function text(variables: ListVariables, name: keyof ListVariables) {
  const value = variables[name]
  if (typeof value !== 'string') {
    throw refusedQuery(`Variable "$${name}" got invalid value ${JSON.stringify(value)}; expected String.`)
  }
  return value
}

/** One page of the orders that were paid in the requested time; for unpaid ones the time of the order counts. */
function pageOf(orders: readonly Order[], variables: ListVariables) {
  const from = Number(text(variables, 'dateRange_from'))
  const to = Number(text(variables, 'dateRange_to'))
  const page = Number(variables.paging_page ?? 1)
  const size = Number(variables.paging_size ?? 50)
  const found = orders.filter(({ paidAt, purchase }) => {
    const time = paidAt ?? purchase.orderedAt
    return time >= from && time <= to
  })
  return {
    orders: found.slice((page - 1) * size, page * size),
    pagination: {
      size,
      totalElements: found.length,
      page,
      totalPages: Math.ceil(found.length / size),
    },
  }
}

export function orderLists(center: Site<Visitor>, book: OrderBook) {
  const ownOrders = (call: Call<Visitor, Query<ListVariables>>) => {
    const { accountId, merchantNo } = channelOf(call)
    if (text(call.body.variables, 'merchantNo') !== merchantNo || call.body.variables.serviceType !== 'MP') {
      throw refusedQuery('판매자 권한이 없습니다.')
    }
    return book.of(accountId)
  }

  center.on<Query<ListVariables>>('POST /o/v3/graphql orderStatus_ForOrderStatus', (call) => {
    const fields = askedFields(call.body, 'OrderStatusSeller', orderFields)
    const own = ownOrders(call)
    if (!Array.isArray(call.body.variables.sellerOrderSearchTypes)) {
      throw refusedQuery('Variable "$sellerOrderSearchTypes" of required type was not provided.')
    }
    const { orders, pagination } = pageOf(own, call.body.variables)
    const elements = orders.map((order) => selected(orderRow(order), fields))
    return json({ data: { orderStatusList: { elements, pagination } } })
  })

  center.on<Query<ListVariables>>(
    'POST /o/v3/graphql smartstoreFindDeliveriesByDetailConditions_ForSaleDelivery',
    (call) => {
      const fields = askedFields(call.body, 'SaleDeliverySeller', deliveryFields)
      const { orders, pagination } = pageOf(ownOrders(call), call.body.variables)
      const elements = orders.map((order) => selected(deliveryRow(order), fields))
      return json({ data: { deliveryList: { elements, pagination } } })
    },
  )
}
