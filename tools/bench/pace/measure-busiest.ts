import { DAY, HOUR, MINUTE, SECOND } from '../../../shared/base/time'
import { buyForOthers } from '../../../stand-ins/bought-goods'
import { hanaOwnerclan } from '../../../stand-ins/seed'
import type { LoggedCall } from '../../../stand-ins/server'
import { buy } from '../../month/events/buyers'
import { sellOut } from '../../month/events/supplier'
import { listingsOf } from '../../month/listings'
import { Seller } from '../../month/seller'
import { Wellness } from '../../month/wellness'
import { openWorld, type World } from '../../month/world'
import type { SimulatedTime } from '../../simulated/time'
import type { OrdersSnapshot } from '../../../shared/orders/snapshot'
import type { Figure } from '../figure'

/** What forty stores sell in a day, and one of them in thirty. */
const ORDERS_A_DAY = 1500
const ORDERS_OF_A_STORE = 1100

const STORES = 40
const NEW_ORDERS = 150
const SOLD_OUT = 5

/** How fast the busiest seller's application works, when many orders have come at once. */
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
  sell(world)
  await time.passUntil(seller.does('orders:refresh'), SECOND)
  const began = time.now()
  const bought = () => new Set(purchases.slice(before).map(({ sellerNote }) => sellerNote)).size
  while (bought() < NEW_ORDERS && time.now() - began < 2 * HOUR) await time.pass(MINUTE)
  const orders = bought()
  const seconds = (time.now() - began) / SECOND
  const refreshes = await measureRefreshes(world, seller)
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
    ...refreshes,
  ]
}

function sell(world: World) {
  for (let count = 0; count < NEW_ORDERS; count++) {
    const shop = world.dice.pick(world.shops)
    const onSale = listingsOf(world, shop).filter(({ state, item }) => state === 'on sale' && item)
    buy(shop, world.dice.pick(onSale), world.dice)
  }
}

/**
 * How long a person waits who asks for one store, or two, while all stores are read, orders bought, tracking numbers sent
 * and products listed.
 */
async function measureRefreshes(world: World, seller: Seller): Promise<Figure[]> {
  const { time, warehouse, shops, dice } = world
  const of = (market: string) => dice.pick(shops.filter((shop) => shop.market === market))
  const wishes = { smartstore: ['smartstore'], toss: ['toss'], st11: ['st11'], two: ['smartstore', 'toss'] }
  const waited = new Map<string, number>()
  const offSale = measureSoldOut(world)
  const areRead = async (ids: readonly string[], since: number) => {
    const { stores }: Pick<OrdersSnapshot, 'stores'> = await seller.computer.ask('orders:get')
    return ids.every((id) => stores.some((row) => row.storeId === id && (row.collectedAt ?? 0) > since))
  }
  for (const purchase of warehouse.purchases.slice(-NEW_ORDERS)) warehouse.advance(purchase, 'shipped')
  sell(world)
  await time.passUntil(seller.does('orders:refresh'), SECOND)
  for (const [name, markets] of [...Object.entries(wishes), ...Object.entries(wishes)]) {
    await time.pass(dice.whole(20, 60) * SECOND)
    const asked = time.now()
    const ids = markets.map((market) => of(market).storeId)
    for (const id of ids) await time.passUntil(seller.does('orders:refreshStoreOrders', id), SECOND)
    while (!(await time.passUntil(areRead(ids, asked), SECOND))) await time.pass(SECOND)
    waited.set(name, Math.max(waited.get(name) ?? 0, Math.round((time.now() - asked) / SECOND)))
  }
  const refreshes = [...waited].map(([name, value]) => ({
    name: `busiest-refresh-${name}`,
    value,
    unit: 's',
    goal: 120,
  }))
  return [...refreshes, await offSale()]
}

/** How long goods stay on sale that the supplier has no more of. */
function measureSoldOut(world: World): () => Promise<Figure> {
  const { time, shops } = world
  const began = time.now()
  const onSale = () =>
    shops.flatMap((shop) =>
      listingsOf(world, shop).flatMap(({ state, item }) => (state === 'on sale' && item ? item : [])),
    )
  const isLeft = () => onSale().some(({ status }) => status === 'soldout')
  for (const item of [...new Set(onSale())].slice(0, SOLD_OUT)) sellOut(world, item, DAY)
  let last = began
  const look = () => {
    if (!isLeft()) return
    last = time.now()
    time.after(MINUTE, look)
  }
  look()
  return async () => {
    while (isLeft() && time.now() - began < 2 * HOUR) await time.pass(MINUTE)
    const value = Math.round((last - began) / MINUTE) + 1
    return { name: 'busiest-sold-out-goods-off-sale', value, unit: 'min', goal: 15 }
  }
}

/** What the stores have sold in a month, and bought for it in the last two weeks. */
function fillTwoWeeks({ shops, warehouse, time }: World) {
  for (const { orders, accountId } of shops) orders.addMonth(accountId, ORDERS_OF_A_STORE, time.now())
  buyForOthers(warehouse, hanaOwnerclan, 14 * ORDERS_A_DAY, time.now())
}
