import { MINUTE } from '../../../shared/base/time'
import type { OrdersSnapshot } from '../../../shared/orders/snapshot'
import { Dice } from '../../../stand-ins/dice'
import type { Order } from '../../../stand-ins/orders/order'
import { hanaOwnerclan, stores } from '../../../stand-ins/seed'
import { ask } from '../../demo/ask'
import { collectStore } from '../../demo/steps/order-steps'
import type { FigureGroup } from '../figure'
import { inKilledShop } from './killed-shop'
import { timed } from '../measure'

const [{ storeId, naverAccountId }] = stores
const KILLS = 30
/**
 * The first collection and the 29 killed ones each get four orders: 30 * 4 = 120, the number in
 * the figures' names.
 */
const ORDERS_PER_LIFE = 4
/** A collection buys what waits, about one order in three seconds. */
const BOUGHT_MS = 10 * MINUTE
/** For what the killed ones have left. */
const LAST_LIFE_MS = 8 * MINUTE

/** The purchase arrives and the answer doesn't, or neither. */
const FAILURES = [
  { ending: 'dropped' },
  { carriedOut: true, ending: 'dropped' },
  { carriedOut: true, status: 502 },
  { status: 503 },
  { carriedOut: true, ending: 'silence' },
] as const

export const autoOrderFigures: FigureGroup = {
  /** Buys 120 orders by itself, while the application crashes and the supplier fails before, while and after a purchase. */
  'killed-auto-orders': () =>
    inKilledShop(async (shop) => {
      const { smartstore, ownerclan } = shop.standIns
      const { warehouse, api } = ownerclan
      warehouse.account(hanaOwnerclan.userName).balance = 1_000_000_000
      // A fixed seed repeats the same draws in each run, though the moments of the kills still
      // scale with the measured time.
      const dice = new Dice(20_270_101)
      const orders: Order[] = []
      const addOrders = () => {
        const wanted = orders.length + ORDERS_PER_LIFE
        while (orders.length < wanted) {
          const order = smartstore.orders.addPaid(naverAccountId)
          // Only the number tells whether the order was bought.
          order.purchase.buyer = { ...order.purchase.buyer, name: `손님${order.productOrderNo.slice(-5)}` }
          // Orders for goods the warehouse doesn't carry could never be bought, so they are left
          // out of the count and the loop draws again.
          if (warehouse.itemFor(order.goods)) orders.push(order)
        }
      }
      const settings = { [storeId]: { enabled: true, minMarginRate: 0, enabledAt: Date.now() } }
      await ask(shop.application, `app.setSettings({ autoOrderStores: ${JSON.stringify(settings)} })`)
      // Looks up shop.application at each call, because a kill replaces it.
      const collectOrders = (): Promise<OrdersSnapshot> =>
        collectStore({ application: shop.application }, storeId, BOUGHT_MS)

      addOrders()
      const whole = await timed(collectOrders)
      for (let kill = 1; kill < KILLS; kill++) {
        addOrders()
        api.clearFailures()
        // Strikes one purchase request per round, after letting a random number of them through,
        // so that it isn't always the first purchase that fails.
        api.fail('POST /v1/graphql CreateOrder', { ...dice.pick(FAILURES), times: 1, skip: dice.whole(0, 8) })
        collectOrders().catch(() => {})
        await new Promise((resolve) => setTimeout(resolve, dice.roll() * whole))
        await shop.kill()
      }
      api.clearFailures()
      const times = (order: Order) => warehouse.boughtFor(order.purchase.orderNo).length
      // Both start with all orders, so the loop below runs at least once.
      let missing = orders
      let silent = orders
      const end = Date.now() + LAST_LIFE_MS
      while (silent.length > 0 && Date.now() < end) {
        const snapshot = await collectOrders()
        const told = new Set(
          snapshot.orders.flatMap(({ productOrderNo, autoOrder }) => (autoOrder ? productOrderNo : [])),
        )
        // With 3 orders not bought, of which the snapshot marks 2, one is silent and two are left
        // to a person.
        missing = orders.filter((order) => times(order) === 0)
        silent = missing.filter(({ productOrderNo }) => !told.has(productOrderNo))
      }
      return [
        {
          name: 'auto-orders-bought-twice-of-120',
          value: orders.filter((order) => times(order) > 1).length,
          unit: 'orders',
          goal: 0,
        },
        {
          name: 'auto-orders-neither-bought-nor-told',
          value: silent.length,
          unit: 'orders',
          goal: 0,
        },
        { name: 'auto-orders-left-to-a-person', value: missing.length - silent.length, unit: 'orders' },
      ]
    }),
}
