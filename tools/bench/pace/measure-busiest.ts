import { DAY, HOUR, MINUTE, SECOND } from '../../../shared/base/time'
import { buyForOthers } from '../../../stand-ins/bought-goods'
import { hanaOwnerclan } from '../../../stand-ins/seed'
import type { LoggedCall } from '../../../stand-ins/server'
import { buy } from '../../month/events/buyers'
import { sellOut } from '../../month/events/supplier'
import { offersOf } from '../../month/listings'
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
  world.smartstore.productExports.jobMs = MINUTE
  fillTwoWeeks(world)
  await time.passUntil(seller.setUp(), SECOND)
  await time.passUntil(seller.does('app:setSettings', { autoFillStores: {}, autoRotateStores: {} }), SECOND)
  const refreshes = new Refreshes(world, seller)
  // The products of all stores are listed.
  await time.pass(10 * MINUTE)
  await refreshes.measure()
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
  // Whoever asks for a store below has the supplier's whole list read anew.
  const { lists, markets } = asked

  const offSale = measureSoldOut(world)
  for (const purchase of purchases.slice(-NEW_ORDERS)) world.warehouse.advance(purchase, 'shipped')
  sell(world)
  const { length } = purchases
  await time.passUntil(seller.does('orders:refresh'), SECOND)
  await refreshes.measure()
  // The orders are bought after all stores have been read.
  while (purchases.length === length) await time.pass(MINUTE)
  await refreshes.measure()
  const soldOut = await offSale()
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
    { name: 'busiest-supplier-lists-for-each', value: each(lists), unit: 'requests', goal: 10 },
    { name: 'busiest-market-requests-for-each', value: each(markets), unit: 'requests' },
    ...refreshes.figures(),
    soldOut,
  ]
}

function sell(world: World) {
  for (let count = 0; count < NEW_ORDERS; count++) {
    const shop = world.dice.pick(world.shops)
    const onSale = offersOf(world, shop)
    buy(shop, world.dice.pick(onSale), world.dice)
  }
}

const wishes = { smartstore: ['smartstore'], toss: ['toss'], st11: ['st11'], two: ['smartstore', 'toss'] }

/** How long a person waits at most who asks for one store, or two, whatever else the application does. */
class Refreshes {
  readonly #waited = new Map<string, number>()

  constructor(
    private readonly world: World,
    private readonly seller: Seller,
  ) {}

  async measure() {
    const { time, shops, dice } = this.world
    for (const [name, markets] of Object.entries(wishes)) {
      await time.pass(dice.whole(20, 60) * SECOND)
      const asked = time.now()
      const ids = markets.map((market) => dice.pick(shops.filter((shop) => shop.market === market)).storeId)
      for (const id of ids) await time.passUntil(this.seller.does('orders:refreshStoreOrders', id), SECOND)
      while (!(await time.passUntil(this.#areRead(ids, asked), SECOND))) await time.pass(SECOND)
      const seconds = Math.round((time.now() - asked) / SECOND)
      console.log(`Waited ${seconds} s for ${name}`)
      this.#waited.set(name, Math.max(this.#waited.get(name) ?? 0, seconds))
    }
  }

  figures = (): Figure[] =>
    [...this.#waited].map(([name, value]) => ({
      name: `busiest-refresh-${name}`,
      value,
      unit: 's',
      // They are read one after the other.
      goal: name === 'two' ? 240 : 120,
    }))

  async #areRead(ids: readonly string[], since: number): Promise<boolean> {
    const { stores }: Pick<OrdersSnapshot, 'stores'> = await this.seller.computer.ask('orders:get')
    return ids.every((id) => stores.some((row) => row.storeId === id && (row.collectedAt ?? 0) > since))
  }
}

/** How long goods stay on sale that the supplier has no more of. */
function measureSoldOut(world: World): () => Promise<Figure> {
  const { time, shops } = world
  const began = time.now()
  const onSale = () => shops.flatMap((shop) => offersOf(world, shop).map(({ item }) => item))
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
