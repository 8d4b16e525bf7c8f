/*
 * Acts on new orders of the first store and compares the application's answer with what the center
 * has recorded. Confirming, invoicing and cancelling are the plain cases. The last step loses the
 * center's answer on purpose and checks that the order is shown as uncertain and was dispatched
 * just once.
 */
import type { ConfirmResult } from '../../../shared/orders/actions/action-results'
import { stores } from '../../../stand-ins/seed'
import { until } from '../../until'
import { atStore } from '../at-store'
import { searchFor } from '../page-actions'
import type { Step } from './step'

const [{ storeId, naverAccountId: accountId }] = stores
const store = atStore({
  storeId,
  accountId,
  // The shared helpers find the orders and the site of this market through this function.
  shopIn: ({ smartstore }) => ({ orders: smartstore.orders, site: smartstore.center }),
})
const EXECUTE = 'POST /o/sale/delivery/dispatch2'

export const actionSteps: readonly Step[] = [
  {
    name: 'order-confirmed',
    async run(demo) {
      const order = await store.newOrder(demo)
      const result = await store.act<ConfirmResult>(demo, 'confirmMarketOrders', [order.productOrderNo])
      if (result.confirmed.length !== 1 || !order.placedAt) throw new Error(JSON.stringify(result))
      // The label after confirming depends on the goods. If the warehouse has the item, the order
      // waits to be bought, otherwise it waits to be sent.
      const isSupplied = demo.standIns.ownerclan.warehouse.itemFor(order.goods) !== undefined
      return store.expectSeen(demo, order, isSupplied ? '발주대기' : '발송대기')
    },
  },
  { name: 'invoice-registered', run: store.registerInvoice },
  { name: 'cancel-approved', run: (demo) => store.approveCancellation(demo, '취소요청') },
  {
    name: 'uncertain-shown',
    async run(demo) {
      const { smartstore } = demo.standIns
      const order = await store.newOrder(demo)
      // The dispatch is carried out but its answer is lost, so the application cannot know the
      // outcome. The returned function ends the failure.
      const works = smartstore.center.fail(EXECUTE, { ending: 'dropped' })
      const result = await store.sendInvoice(demo, order)
      // Ended right after the one call, so that later dispatches get their answers again.
      works()
      const { dispatched } = smartstore.executions(order.productOrderNo)
      // One dispatch shows that the application did not send the invoice a second time after the
      // lost answer.
      if (result.uncertain.length !== 1 || dispatched !== 1) {
        throw new Error(`Sent ${dispatched} times: ${JSON.stringify(result)}`)
      }
      const text = '결과 확인 필요'
      // Only the rows in sight are drawn.
      await demo.application.page(searchFor(order.purchase.orderNo))
      const shown = `document.querySelector('.order-table').textContent.includes(${JSON.stringify(text)})`
      await until(() => demo.application.page(shown), `the board says ${text}`)
      await demo.picture('uncertain')
      // The search is cleared because the steps share one page, and the next would otherwise find
      // a board with a single order.
      await demo.application.page(searchFor(''))
      return text
    },
  },
]
