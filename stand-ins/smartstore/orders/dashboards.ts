/*
 * Answers the counters of the home page from an account's orders and product counts. Each
 * dashboard is a table of named predicates, and dashboardRoutes registers one route per table. A
 * request runs each predicate over the account's orders with the time of the call, so no count is
 * kept between requests.
 */
import { DAY } from '../../../shared/base/time'
import { type Site, json } from '../../server'
import { koreanDay } from '../../korean-time'
import { channelOf } from '../center-login'
import type { ProductBook } from '../products/product-book'
import type { Visitor } from '../sessions'
import { type Order, canBeDispatched, canBePlaced, isClaimed } from '../../orders/order'
import type { OrderBook } from '../../orders/order-book'

type Counters = Record<string, (order: Order, now: number) => boolean>

const CLAIM_LIMIT = 3 * DAY

/**
 * Matches by prefix, so 'CANCEL' takes in both CANCEL_REQUEST and CANCELING. The isClaimed test
 * comes first and drops orders whose claim no longer counts.
 */
const claims = (kind: string) => (order: Order) => isClaimed(order) && !!order.claim?.startsWith(kind)
const returns = ({ claim }: Order) => claim === 'RETURN_REQUEST' || claim === 'COLLECTING'
/**
 * An order without a due time gets Infinity and so is never overdue.
 */
const overdue = ({ dueAt = Infinity }: Order, now: number) => dueAt < now
/**
 * The comparison is strict: a claim exactly three days old is not late yet. Without claimedAt the
 * sum stays Infinity and the answer is false.
 */
const waitsLong = ({ claimedAt = Infinity }: Order, now: number) => claimedAt + CLAIM_LIMIT < now
const never = () => false

/**
 * The order of the entries matters, because the position of a counter decides whether it is sent
 * as a number or as text. Inserting or removing one flips the type of those after it, which is why
 * counters that are always zero keep their place.
 */
const dashboards: Record<'order-delivery' | 'claim' | 'sales-delay', Counters> = {
  'order-delivery': {
    paymentWaitCases: ({ status }) => status === 'PAYMENT_WAITING',
    newOrderCases: canBePlaced,
    // Compares Korean calendar days, not a span of 24 hours, so an order that fell due earlier
    // today still counts.
    todayDispatchCases: (order, now) =>
      canBeDispatched(order) && order.dueAt !== undefined && koreanDay(order.dueAt) === koreanDay(now),
    preOrderCases: never,
    deliveryPreparingCases: canBeDispatched,
    deliveringCases: ({ status }) => status === 'DELIVERING',
    deliveredCases: ({ status }) => status === 'DELIVERED',
    purchaseCompletionCases: ({ status }) => status === 'PURCHASE_DECIDED',
  },
  claim: {
    cancelClaimCases: claims('CANCEL'),
    returnClaimCases: returns,
    returnCollectDoneCases: ({ claim }) => claim === 'COLLECT_DONE',
    exchangeClaimCases: claims('EXCHANGE'),
    exchangeCollectDoneCases: never,
  },
  'sales-delay': {
    orderingDelayCases: (order, now) => canBePlaced(order) && overdue(order, now),
    dispatchDelayCases: (order, now) => canBeDispatched(order) && overdue(order, now),
    cancelClaimDelayCases: (order, now) => claims('CANCEL')(order) && waitsLong(order, now),
    returnClaimDelayCases: (order, now) => returns(order) && waitsLong(order, now),
    exchangeClaimDelayCases: (order, now) => claims('EXCHANGE')(order) && waitsLong(order, now),
  },
}

/** The counters on the center's home page. As at the center, some are text. */
export function dashboardRoutes(center: Site<Visitor>, book: OrderBook, products: ProductBook) {
  for (const [name, counters] of Object.entries(dashboards)) {
    center.on(`GET /api/v1/sellers/dashboards/pay/${name}`, (call) => {
      const orders = book.of(channelOf(call).accountId)
      const counted = Object.entries(counters).map(([counter, holds], index) => {
        const count = orders.filter((order) => holds(order, call.time)).length
        // The index starts at 0 in each table: paymentWaitCases (0) is a number, newOrderCases (1)
        // is text.
        return [counter, index % 2 === 0 ? count : String(count)] as const
      })
      return json(Object.fromEntries(counted))
    })
  }

  center.on('GET /api/v1/sellers/dashboards/channel/products', (call) => {
    // A status that is missing from the counts is shown as zero.
    const { SALE = 0, OUTOFSTOCK = 0, REJECTION = 0 } = products.counts(channelOf(call).accountId)
    return json({
      onSaleProductCount: SALE.toLocaleString('en-US'),
      onOutOfStockProductCount: OUTOFSTOCK,
      modifyRequestProductCount: REJECTION,
    })
  })
  center.on('GET /api/product/origin-search?_action=getProductStatusTypeCountMap', (call) => {
    return json(products.counts(channelOf(call).accountId))
  })
}
