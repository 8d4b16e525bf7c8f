import { groupBy } from '../../../shared/base/lists'
import { DAY } from '../../../shared/base/time'
import type { Order } from '../../../stand-ins/orders/order'
import type { Purchase } from '../../../stand-ins/ownerclan/warehouse'
import type { World } from '../world'
import type { Finding } from './finding'

/** Whether the supplier sends what the buyer has chosen, to the buyer, and at no loss for the seller. */
export function* judgePurchases(world: World, since: number): Generator<Finding> {
  const { warehouse, orderNos, orderNoOf, pressed, shops, time } = world
  const recent = warehouse.purchases.filter(({ createdAt }) => createdAt >= Math.max(since, time.now() - DAY))
  // Older orders are left to the seller.
  const open = shops.flatMap(({ orders, accountId }) =>
    orders.of(accountId).filter(({ purchase }) => purchase.orderedAt > time.now() - 20 * DAY),
  )
  const lines = groupBy(open, ({ purchase }) => purchase.orderNo)
  // Each sender gets a part of the order, and one may cost more than its buyer has paid for it.
  const parts = groupBy(recent, orderNoOf)
  for (const purchase of recent) {
    const orderNo = orderNoOf(purchase)
    // A person may buy at any price.
    const isAutomatic = !orderNos.has(purchase) && !pressed.has(orderNo)
    const isWhole = parts.get(orderNo)?.length === 1
    for (const text of faultsOf(world, purchase, lines.get(orderNo) ?? [], isAutomatic && isWhole)) {
      const words = [purchase.key, orderNo]
      yield { judge: 'purchases', text: `${text}: ${purchase.key} for ${orderNo}`, patienceMs: 0, words }
    }
  }
}

function* faultsOf(
  world: World,
  { products, shippingInfo }: Purchase,
  lines: readonly Order[],
  mustEarn: boolean,
) {
  const [first] = lines
  if (first === undefined) {
    yield 'bought for no order'
    return
  }
  const { buyer, deliveryFee } = first.purchase
  const { name, destinationAddress } = shippingInfo.recipient
  const { addr1, addr2 } = destinationAddress
  const address = `${addr1} ${addr2}`
  if (name !== buyer.name || !address.includes(buyer.place.road) || !address.includes(buyer.door)) {
    yield 'sent to somebody else'
  }
  let [cost, revenue] = [0, deliveryFee]
  for (const { itemKey, itemOptionInfo, price, quantity } of products) {
    const alike = lines.filter(({ goods }) => world.warehouse.itemFor(goods)?.key === itemKey)
    if (alike.length === 0) yield `${itemKey}, which nobody has ordered`
    const [bought] = itemOptionInfo.optionAttributes
    // The supplier may have begun or ceased to offer a choice since then.
    const isOther = ({ option }: Order) => option !== null && option.split(': ')[1] !== bought?.value
    if (bought && alike.every(isOther)) yield 'another option than was chosen'
    cost += price * quantity
    revenue += (alike[0]?.goods.price ?? 0) * quantity
  }
  if (mustEarn && cost > revenue) yield 'bought at a loss'
}
