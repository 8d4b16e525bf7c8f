import type { Site } from '../server'
import { type Order, advance, claim, reject, troubles } from './order'
import type { OrderBook } from './order-book'

/** Events for what buyers, couriers and the marketplace do. */
export function orderEvents(center: Pick<Site, 'event'>, book: OrderBook) {
  const orders = () => book.accountIds.flatMap((accountId) => book.of(accountId))

  /** An event that changes the given order, or else the newest one that fits. */
  const change = (
    name: string,
    title: string,
    fits: (order: Order) => boolean,
    apply: (order: Order) => void,
  ) =>
    center.event(name, {
      title,
      fields: ['productOrderNo'],
      run: ({ productOrderNo }) => {
        const order = orders().find((other) =>
          productOrderNo ? other.productOrderNo === productOrderNo : fits(other),
        )
        if (!order) throw new Error('no order is like that')
        apply(order)
        const { productOrderNo: number, status, claim: claimStatus, purchase, goods } = order
        return { productOrderNo: number, orderNo: purchase.orderNo, goods: goods.name, status, claimStatus }
      },
    })

  center.event('new-order', {
    title: 'A buyer orders (accountId: the store)',
    fields: ['accountId'],
    run: ({ accountId }) => book.addPaid(accountId || book.accountIds[0] || '').productOrderNo,
  })
  center.event('order-trouble', {
    title: `An order makes trouble when the seller acts on it (${troubles.join(', ')}, or nothing)`,
    fields: ['productOrderNo', 'trouble'],
    run: ({ productOrderNo, trouble: asked }) => {
      const order = orders().find((other) => other.productOrderNo === productOrderNo)
      const trouble = troubles.find((known) => known === asked)
      if (!order || (asked && !trouble)) throw new Error('no such order, or no such trouble')
      order.trouble = trouble
    },
  })
  change(
    'buyer-cancels',
    'A buyer wants to cancel',
    (order) => order.status === 'PAYED' && order.claim === undefined,
    (order) => claim(order, 'CANCEL', Date.now()),
  )
  change(
    'buyer-returns',
    'A buyer wants to return',
    (order) => order.status === 'DELIVERED' && order.claim === undefined,
    (order) => claim(order, 'RETURN', Date.now()),
  )
  change(
    'buyer-exchanges',
    'A buyer wants to exchange',
    (order) => order.status === 'DELIVERED' && order.claim === undefined,
    (order) => claim(order, 'EXCHANGE', Date.now()),
  )
  change(
    'seller-rejects',
    'The seller rejects a claim in the center',
    ({ claim: status }) => status?.endsWith('_REQUEST') ?? false,
    reject,
  )
  change(
    'order-advances',
    'Buyer, courier or marketplace take the next step',
    (order) => order.claim === 'CANCELING' || order.status === 'DELIVERING',
    (order) => advance(order, Date.now()),
  )
}
