import { OrderActions } from '../../../main/market/orders/order-actions'
import { SmartstoreOrderCenter } from '../../../main/smartstore/actions/smartstore-order-center'
import type { OrdersSnapshot } from '../../../shared/orders/snapshot'
import { someLine } from '../../../shared/orders/some-line'
import { stores } from '../../../stand-ins/seed'
import type { Application } from '../../application'
import { centerSetup } from '../../testing/center-setup'
import { ask } from '../../demo/ask'
import { collect } from '../../demo/steps/order-steps'
import type { FigureGroup } from '../figure'
import { inKilledShop } from './killed-shop'
import { timed } from '../measure'

const [living, camping] = stores
const GAP_MS = 1000
/**
 * Both ends of the gap are equal, so pacing has no random part, and the limit for a minute agrees
 * with it: 60,000 / 1,000 = 60 requests. The expected time can then be computed from the number of
 * requests.
 */
const LIMIT = { gapMs: [GAP_MS, GAP_MS], perMinute: 60_000 / GAP_MS } as const

const KILLS = 50
const ORDERS = 100

export const actionFigures: FigureGroup = {
  async 'order-action'() {
    const setup = await centerSetup({ browser: true })
    const { storeId, naverAccountId } = living
    const actions = new OrderActions({
      center: new SmartstoreOrderCenter({ center: setup.access }),
      orders: {
        // Built anew at each call, so an order that confirm has just added is in it.
        getOrdersSnapshot: () => ({
          orders: setup.orders
            .of(naverAccountId)
            .map(({ productOrderNo, status, placedAt }) =>
              someLine({ storeId, productOrderNo, productOrderStatus: status, placingOrderAt: placedAt }),
            ),
        }),
        publishConfirmedOrders() {},
        publishSeenOrders() {},
        refreshStoreOrdersLater() {},
        refreshStoreOrders() {},
        refreshStoreOrdersAndWait: async () => true,
      },
      sent: { sending() {}, isUnderWay: () => false, settled() {}, unclear() {} },
    })
    const confirm = async () => {
      const { productOrderNo } = setup.orders.addPaid(naverAccountId)
      // Leaves only this confirmation's requests in the log, which is counted after the measured
      // run.
      setup.center.forgetCalls()
      const result = await actions.confirmMarketOrders(storeId, [productOrderNo])
      // A confirmation that failed early would otherwise count as a quick one.
      if (!result.ok || result.data.confirmed.length !== 1) throw new Error(JSON.stringify(result))
    }
    try {
      // The first one also starts the browser, so it is not measured.
      await confirm()
      // Set only after the warm-up. The extra turn taken next uses up the free slot, so the
      // measured run's first request has to wait as well and the time for n requests is n gaps.
      setup.governor.configure({ pace: { smartstore: LIMIT } })
      await setup.governor.pace('smartstore')
      const took = await timed(confirm)
      // Scripts that the page loads don't wait for a turn and would make the expected time too
      // long. With 3 paced requests and 3,150 ms taken, the figure is (3,150 / 3,000 - 1) * 100 =
      // 5 %.
      const paced = setup.center.calls().filter(({ path }) => !path.endsWith('.js'))
      return [
        { name: 'confirmation-of-an-order', value: took / 1000, unit: 's' },
        {
          name: 'confirmation-beyond-pacing',
          value: (took / (paced.length * GAP_MS) - 1) * 100,
          unit: '%',
          goal: 5,
        },
      ]
    } finally {
      await setup.close()
    }
  },

  /** Ends the application at random moments while it works on orders, as a crash would. */
  'killed-order-actions': () =>
    inKilledShop(async (shop) => {
      const { smartstore } = shop.standIns
      // Even numbers go to one store and odd ones to the other, 50 orders each.
      const orders = Array.from({ length: ORDERS }, (_, index) => {
        const { storeId, naverAccountId } = index % 2 === 0 ? living : camping
        return { storeId, order: smartstore.orders.addPaid(naverAccountId) }
      })
      // Sets, because look runs after every restart and may meet the same order again; each order
      // counts once, even if a later look finds it in order.
      const wronglyDone = new Set<string>()
      const uncertain = new Set<string>()

      /** Reads the orders, compares them with the center, and returns those that a person would still work on. */
      async function look(application: Application) {
        const snapshot: OrdersSnapshot = await collect({ application }, 'orders.refresh()')
        const shown = new Map(snapshot.orders.map((line) => [line.productOrderNo, line]))
        return orders.filter(({ order: { productOrderNo, status, placedAt } }) => {
          const line = shown.get(productOrderNo)
          const sent = line?.productOrderStatus === 'DELIVERING'
          // Wrong is only what claims too much: shown as delivering while the center has another
          // status, or as confirmed while the center has no such time. An application that lags
          // behind the center is not counted here.
          if ((sent && status !== 'DELIVERING') || (line?.placingOrderAt && !placedAt)) {
            wronglyDone.add(productOrderNo)
          }
          if (line?.unclearAction) uncertain.add(productOrderNo)
          // An order missing from the snapshot has no line, so it counts as not sent and stays in
          // the work.
          return !sent
        })
      }
      /** Confirms some orders of each store and registers their tracking numbers, as the dialogs do. */
      const work = (application: Application, open: typeof orders, most: number) =>
        Promise.all(
          [living, camping].map(async ({ storeId }) => {
            const numbers = open
              .filter((one) => one.storeId === storeId)
              .slice(0, most)
              .map(({ order }) => order.productOrderNo)
            const items = numbers.map((productOrderNo) => ({
              productOrderNo,
              trackingNumber: productOrderNo,
              deliveryCompanyCode: 'CJGLS',
            }))
            // The calls travel as source text, so each argument is written as a JSON literal.
            const [id, lines, invoices] = [storeId, numbers, items].map((one) => JSON.stringify(one))
            await ask(application, `actions.confirmMarketOrders(${id}, ${lines})`)
            await ask(application, `actions.registerInvoices(${id}, ${invoices}, { confirmFirst: true })`)
          }),
        )

      const first = await look(shop.application)
      // An undisturbed round with two orders per store gives the span for the kills: if it takes
      // 4,000 ms, a random 0.25 kills after 1,000 ms.
      const whole = await timed(() => work(shop.application, first, 2))
      for (let kill = 0; kill < KILLS; kill++) {
        const open = await look(shop.application)
        // Not awaited, since the kill has to interrupt it. The calls it breaks off may reject, and
        // without the catch that would be an unhandled rejection.
        work(shop.application, open, 2).catch(() => {})
        await new Promise((resolve) => setTimeout(resolve, Math.random() * whole))
        await shop.kill()
      }
      // The last round runs without a kill and takes all open orders, as no store has more than
      // 50. Whatever look still returns afterwards counts as never sent.
      await work(shop.application, await look(shop.application), ORDERS)
      const left = await look(shop.application)
      const twice = orders.filter(({ order }) => smartstore.executions(order.productOrderNo).dispatched > 1)
      return [
        { name: 'orders-sent-twice', value: twice.length, unit: 'orders', goal: 0 },
        { name: 'orders-wrongly-shown-as-done', value: wronglyDone.size, unit: 'orders', goal: 0 },
        { name: 'orders-never-sent', value: left.length, unit: 'orders', goal: 0 },
        { name: 'orders-shown-as-uncertain', value: uncertain.size, unit: 'orders' },
      ]
    }),
}
