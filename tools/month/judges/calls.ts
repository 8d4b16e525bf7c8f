import type { News } from '../news'
import type { World } from '../world'
import type { Finding } from './finding'

/** Whether the seller is called to an order only when it needs a person. */
export function* judgeCalls(world: World, news: News): Generator<Finding> {
  const { shops, warehouse, byHand } = world
  for (const { number, text } of news.callsInPeace) {
    const lines = shops.flatMap(({ orders, accountId }) =>
      orders.of(accountId).filter(({ purchase }) => purchase.orderNo.endsWith(number)),
    )
    const [
      {
        purchase: { orderNo },
      } = { purchase: { orderNo: '' } },
    ] = lines
    const purchases = warehouse.boughtFor(orderNo)
    const isFine =
      lines.length > 0 &&
      purchases.length > 0 &&
      !byHand.has(orderNo) &&
      lines.every(({ claim }) => claim === undefined) &&
      purchases.every(({ status }) => !status.startsWith('cancel'))
    if (isFine)
      yield { judge: 'calls', text: `called for nothing: ${text}`, patienceMs: 0, words: [orderNo, number] }
  }
}
