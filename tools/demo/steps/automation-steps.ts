import type { AppSettings } from '../../../shared/account/settings-record'
import { stores } from '../../../stand-ins/seed'
import type { Order } from '../../../stand-ins/orders/order'
import { PATIENCE_MS, until } from '../../until'
import { ask } from '../ask'
import { collectStore } from './order-steps'
import type { Demo, Step } from './step'

const [{ storeId, naverAccountId }] = stores
const COUNT = 3
/** They run after the collection, one after the other, and each asks the center. */
const DONE_MS = 2 * PATIENCE_MS

/**
 * Sends only the settings given and returns the settings that the application answers with.
 */
const change = ({ application }: Demo, settings: Partial<AppSettings>) =>
  ask<AppSettings>(application, `app.setSettings(${JSON.stringify(settings)})`)

/** The orders that were bought by themselves. */
let bought: Order[] = []

/** The steps that act on orders by hand run between this and `automationSteps`. */
export const automationsOff: Step = {
  name: 'automations-off',
  async run(demo) {
    const settings = await change(demo, {
      autoOrderStores: {},
      autoInvoiceDefault: false,
      autoCancelDefault: false,
    })
    return settings.autoCancelDefault ? 'on' : 'off'
  },
}

export const automationSteps: readonly Step[] = [
  {
    name: 'auto-ordered',
    async run(demo) {
      const { smartstore, ownerclan } = demo.standIns
      const { warehouse } = ownerclan
      // The time of switching on is taken before the orders below are added, so they are all
      // newer.
      await change(demo, {
        autoOrderStores: { [storeId]: { enabled: true, minMarginRate: 0, enabledAt: Date.now() } },
      })
      bought = []
      // Paid orders are added until three of them can be bought. The others stay in the store but
      // are not waited for.
      while (bought.length < COUNT) {
        const order = smartstore.orders.addPaid(naverAccountId)
        const isSupplied = warehouse.itemFor(order.goods) !== undefined
        // Only the number tells whether the order was bought.
        order.purchase.buyer = { ...order.purchase.buyer, name: `손님${order.productOrderNo.slice(-5)}` }
        // The warehouse must have the item, and the total must be above zero: a price of 0 times 2
        // does not count.
        if (isSupplied && order.goods.price * order.quantity > 0) bought.push(order)
      }
      await collectStore(demo, storeId)
      // An order counts with exactly one purchase in the warehouse and a confirmation at the
      // market. If one were bought twice, the number would stay below three and the wait would
      // fail.
      const count = () =>
        bought.filter((order) => warehouse.boughtFor(order.purchase.orderNo).length === 1 && order.placedAt)
          .length
      await until(() => count() === COUNT, `${COUNT} orders are bought and confirmed`, DONE_MS)
      await demo.picture('auto-ordered')
      return COUNT
    },
  },
  {
    name: 'auto-cancelled',
    async run(demo) {
      const { smartstore, ownerclan } = demo.standIns
      // Taking the order out of the list keeps it away from the next step, which expects an
      // invoice for each order left.
      const order = bought.pop()
      if (order === undefined) throw new Error('No order was bought')
      await change(demo, { autoCancelDefault: true })
      smartstore.center.events.get('buyer-cancels')?.run({ productOrderNo: order.productOrderNo })
      await collectStore(demo, storeId)
      const [purchase] = ownerclan.warehouse.boughtFor(order.purchase.orderNo)
      // Both sides must have changed: the purchase at the supplier and the claim on the market's
      // order. Without a purchase this never holds, and the wait fails.
      const isDone = () => purchase?.status === 'cancelled' && order.claim === 'CANCELING'
      await until(isDone, 'the purchase and the order are cancelled', DONE_MS)
      return purchase?.key ?? ''
    },
  },
  {
    name: 'auto-invoiced',
    async run(demo) {
      const { warehouse } = demo.standIns.ownerclan
      // The purchases are marked as shipped before the automation is switched on and the store
      // collected, so there is something to register.
      for (const { purchase } of bought) {
        for (const sold of warehouse.boughtFor(purchase.orderNo)) warehouse.advance(sold, 'shipped')
      }
      await change(demo, { autoInvoiceDefault: true })
      await collectStore(demo, storeId)
      await until(
        () => bought.every(({ invoiceNo }) => invoiceNo),
        'the tracking numbers are registered',
        DONE_MS,
      )
      // Orders of later steps would otherwise be handled automatically too.
      await change(demo, { autoOrderStores: {}, autoInvoiceDefault: false, autoCancelDefault: false })
      // With three orders bought and one cancelled, this is 2.
      return bought.length
    },
  },
]
