import { groupBy } from '../../../shared/base/lists'
import { HOUR } from '../../../shared/base/time'
import type { Order } from '../../../stand-ins/orders/order'
import type { Purchase } from '../../../stand-ins/ownerclan/warehouse'
import type { News } from '../news'
import type { Shop, World } from '../world'
import type { Finding } from './finding'

/** Whether the seller is called to an order only when it needs a person. */
export function* judgeCalls(world: World, news: Pick<News, 'callsInPeace'>): Generator<Finding> {
  const { shops, warehouse, byHand, pressed, sentElsewhere } = world
  for (const { number, text, at } of news.callsInPeace.splice(0)) {
    // Orders of several marketplaces may end in the same digits.
    const orders = shops.flatMap((shop) => {
      const lines = shop.orders.of(shop.accountId).filter(({ purchase }) => purchase.orderNo.endsWith(number))
      return [...groupBy(lines, ({ purchase }) => purchase.orderNo)].map(([orderNo, own]) => ({
        orderNo,
        own,
        shop,
      }))
    })
    const isFine = orders.every(({ orderNo, own, shop }) => {
      const purchases = warehouse.boughtFor(orderNo)
      return (
        purchases.length > 0 &&
        !byHand.has(orderNo) &&
        !pressed.has(orderNo) &&
        !own.some(({ productOrderNo }) => sentElsewhere.has(productOrderNo)) &&
        !isShownLate(world, shop, own, at) &&
        own.every((line) => line.claim === undefined && isConfirmedInTime(line, purchases)) &&
        purchases.every(({ status }) => !status.startsWith('cancel'))
      )
    })
    const [{ orderNo } = { orderNo: '' }] = orders
    if (orders.length > 0 && isFine)
      yield { judge: 'calls', text: `called for nothing: ${text}`, patienceMs: 0, words: [orderNo, number] }
  }
}

/** Buyers may cancel until then, and the marketplace counts what is late. */
const isConfirmedInTime = ({ placedAt = Infinity }: Order, purchases: readonly Purchase[]) =>
  purchases.some(({ createdAt }) => placedAt < createdAt + HOUR)

/** The marketplace still showed the order as it was before its last change, and the call came of that. */
function isShownLate({ lateUntil }: World, { market }: Shop, lines: readonly Order[], at: number): boolean {
  if (at > (lateUntil.get(market) ?? 0) + HOUR) return false
  const changes = lines.flatMap(({ placedAt = 0, dispatchedAt = 0, claimedAt = 0 }) => [
    placedAt,
    dispatchedAt,
    claimedAt,
  ])
  return changes.some((changedAt) => changedAt <= at && changedAt > at - HOUR)
}
