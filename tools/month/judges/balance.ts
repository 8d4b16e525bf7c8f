import { groupBy } from '../../../shared/base/lists'
import { DAY, HOUR } from '../../../shared/base/time'
import type { Order } from '../../../stand-ins/orders/order'
import type { Purchase } from '../../../stand-ins/ownerclan/warehouse'
import { piecesIn } from '../pieces'
import type { Shop, World } from '../world'
import type { Finding } from './finding'

/** Some buyers cancel when their parcel is leaving, or one of several products in it. The supplier keeps that money. */
const MOST_LOST = 0.06
/** In won: a single dear parcel would be more than that of a young shop's money. */
const ROOM = 50_000

/**
 * Whether the money that the supplier has got and not given back went into orders that were sent or are open. That the
 * seller was told is no excuse here: somebody who loses money every day is not helped by news of it.
 */
export function* judgeBalance(world: World, since: number): Generator<Finding> {
  const { warehouse, shops, orderNos, packed } = world
  const unreturned = warehouse.purchases.filter(
    (purchase) => purchase.createdAt >= since && !orderNos.has(purchase) && paidFor(purchase) > 0,
  )
  const purchases = groupBy(unreturned, ({ sellerNote }) => sellerNote)
  const sold = new Map<string, { shop: Shop; lines: Order[] }>()
  for (const shop of shops) {
    const orders = groupBy(shop.orders.of(shop.accountId), ({ purchase }) => purchase.orderNo)
    for (const [orderNo, lines] of orders) sold.set(orderNo, { shop, lines })
  }
  let [paid, lost] = [0, 0]
  const losing: string[] = []
  for (const [orderNo, own] of purchases) {
    const { shop, lines = [] } = sold.get(orderNo) ?? {}
    for (const purchase of own) {
      paid += paidFor(purchase)
      const { key, account } = purchase
      if (shop === undefined || account.userName === shop.ownerclan.userName) continue
      const text = `${key} for ${orderNo} was paid from the account of another store`
      yield { judge: 'balance', text, patienceMs: 0, words: [key, orderNo] }
    }
    const { wasted, needless } = wasteOf(world, own, lines)
    lost += wasted
    if (wasted === 0) continue
    losing.push(orderNo)
    // The supplier gives it back only until the parcel leaves.
    for (const purchase of needless) {
      const { key, status } = purchase
      if (status === 'shipped' || status === 'cancelRequested' || packed.has(purchase)) continue
      const text = `${key} for ${orderNo} is needed by nobody, and nobody cancels it`
      yield { judge: 'balance', text, patienceMs: 6 * HOUR, market: shop?.market, words: [orderNo, key] }
    }
  }
  if (lost <= MOST_LOST * paid + ROOM) return
  const text = 'the supplier keeps too much money for goods that no buyer has got'
  yield { judge: 'balance', text, patienceMs: DAY, words: losing.slice(-5) }
}

const paidFor = ({ transactions }: Purchase) =>
  -transactions.reduce((sum, { amount }) => sum + amount.value, 0)

/** What was paid for pieces that no line of the order needs, and the purchases that have no others. */
function wasteOf({ warehouse }: World, purchases: readonly Purchase[], lines: readonly Order[]) {
  const standing = lines.filter(({ status }) => status !== 'CANCELED')
  const missing = new Map(
    [...groupBy(standing, ({ goods }) => warehouse.itemFor(goods)?.key)].map(([key, alike]) => [
      key,
      piecesIn(alike),
    ]),
  )
  let wasted = 0
  const needless: Purchase[] = []
  for (const purchase of purchases) {
    let used = 0
    for (const { itemKey, quantity, price } of purchase.products) {
      const needed = Math.min(quantity, missing.get(itemKey) ?? 0)
      missing.set(itemKey, (missing.get(itemKey) ?? 0) - needed)
      used += needed
      wasted += (quantity - needed) * price
    }
    if (used > 0) continue
    wasted += purchase.shippingInfo.shippingFee
    needless.push(purchase)
  }
  return { wasted, needless }
}
