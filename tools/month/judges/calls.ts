import { groupBy } from '../../../shared/base/lists'
import { HOUR } from '../../../shared/base/time'
import type { Order } from '../../../stand-ins/orders/order'
import type { Purchase } from '../../../stand-ins/ownerclan/warehouse'
import type { News } from '../news'
import type { World } from '../world'
import type { Finding } from './finding'

/** Whether the seller is called to an order only when it needs a person. */
export function* judgeCalls(world: World, news: News): Generator<Finding> {
  const { shops, warehouse, byHand, pressed } = world
  for (const { number, text } of news.callsInPeace.splice(0)) {
    const lines = shops.flatMap(({ orders, accountId }) =>
      orders.of(accountId).filter(({ purchase }) => purchase.orderNo.endsWith(number)),
    )
    // Orders of several marketplaces may end in the same digits.
    const orders = [...groupBy(lines, ({ purchase }) => purchase.orderNo)]
    const isFine = orders.every(([orderNo, own]) => {
      const purchases = warehouse.boughtFor(orderNo)
      return (
        purchases.length > 0 &&
        !byHand.has(orderNo) &&
        !pressed.has(orderNo) &&
        own.every((line) => line.claim === undefined && isConfirmedInTime(line, purchases)) &&
        purchases.every(({ status }) => !status.startsWith('cancel'))
      )
    })
    const [[orderNo] = ['']] = orders
    if (orders.length > 0 && isFine)
      yield { judge: 'calls', text: `called for nothing: ${text}`, patienceMs: 0, words: [orderNo, number] }
  }
}

/** Buyers may cancel until then, and the marketplace counts what is late. */
const isConfirmedInTime = ({ placedAt = Infinity }: Order, purchases: readonly Purchase[]) =>
  purchases.some(({ createdAt }) => placedAt < createdAt + HOUR)
