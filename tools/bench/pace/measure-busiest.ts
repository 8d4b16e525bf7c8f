import { HOUR, MINUTE, SECOND } from '../../../shared/base/time'
import { buyForOthers } from '../../../stand-ins/bought-goods'
import { hanaOwnerclan } from '../../../stand-ins/seed'
import type { LoggedCall } from '../../../stand-ins/server'
import { buy } from '../../month/events/buyers'
import { listingsOf } from '../../month/listings'
import { Seller } from '../../month/seller'
import { Wellness } from '../../month/wellness'
import { openWorld, type World } from '../../month/world'
import type { SimulatedTime } from '../../simulated/time'
import type { Figure } from '../figure'

/** What forty stores sell in a day, and one of them in thirty. */
const ORDERS_A_DAY = 1500
const ORDERS_OF_A_STORE = 1100

const STORES = 40
const NEW_ORDERS = 150

/** How fast the busiest seller's application buys, when many orders have come at once. */
export async function measureBusiest(time: SimulatedTime): Promise<Figure[]> {
  // Modules load in real time.
  await import('../../../main/app/assemble')
  const world = openWorld(1, time, () => {}, STORES - 5)
  world.travelMs = () => world.dice.whole(50, 150)
  const asked = { lists: 0, markets: 0 }
  const seller = new Seller(world, new Wellness(world), ({ operation, host, method }: LoggedCall) => {
    if (operation === 'allOrders') asked.lists++
    if (/naver|toss|11st/.test(host) && method !== 'OPTIONS') asked.markets++
  })
  fillTwoWeeks(world)
  await time.passUntil(seller.setUp(), SECOND)
  await time.passUntil(seller.does('app:setSettings', { autoFillStores: {}, autoRotateStores: {} }), SECOND)
  await time.pass(HOUR)

  const { purchases } = world.warehouse
  const before = purchases.length
  Object.assign(asked, { lists: 0, markets: 0 })
  for (let count = 0; count < NEW_ORDERS; count++) {
    const shop = world.dice.pick(world.shops)
    const onSale = listingsOf(world, shop).filter(({ state, item }) => state === 'on sale' && item)
    buy(shop, world.dice.pick(onSale), world.dice)
  }
  await time.passUntil(seller.does('orders:refresh'), SECOND)
  const began = time.now()
  const bought = () => new Set(purchases.slice(before).map(({ sellerNote }) => sellerNote)).size
  while (bought() < NEW_ORDERS && time.now() - began < 2 * HOUR) await time.pass(MINUTE)
  const orders = bought()
  const seconds = (time.now() - began) / SECOND
  seller.computer.kill()
  seller.computer.throwAway()
  const each = (count: number) => Math.round((10 * count) / orders) / 10
  return [
    // A hundred in an hour.
    {
      name: 'busiest-time-for-each-purchase',
      value: Math.round(seconds / orders),
      unit: 's',
      goal: 36,
    },
    { name: 'busiest-supplier-lists-for-each', value: each(asked.lists), unit: 'requests', goal: 10 },
    { name: 'busiest-market-requests-for-each', value: each(asked.markets), unit: 'requests' },
  ]
}

/** What the stores have sold in a month, and bought for it in the last two weeks. */
function fillTwoWeeks({ shops, warehouse, time }: World) {
  for (const { orders, accountId } of shops) orders.addMonth(accountId, ORDERS_OF_A_STORE, time.now())
  buyForOthers(warehouse, hanaOwnerclan, 14 * ORDERS_A_DAY, time.now())
}
