import { groupBy } from '../../../shared/base/lists'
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
        // What is not confirmed counts as late.
        own.every(({ claim, placedAt }) => claim === undefined && placedAt !== undefined) &&
        purchases.every(({ status }) => !status.startsWith('cancel'))
      )
    })
    const [[orderNo] = ['']] = orders
    if (orders.length > 0 && isFine)
      yield { judge: 'calls', text: `called for nothing: ${text}`, patienceMs: 0, words: [orderNo, number] }
  }
}
