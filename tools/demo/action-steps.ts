import type { CancelApprovalResult, ConfirmResult, InvoiceResult } from '../../shared/orders/action-results'
import { stores } from '../../stand-ins/seed'
import { until } from '../until'
import { atStore, invoice } from './at-store'
import type { Step } from './steps'

const [{ storeId, naverAccountId: accountId }] = stores
const { act, newOrder, expectSeen } = atStore({ storeId, accountId })
const EXECUTE = 'POST /o/sale/delivery/dispatch2'

/**
 * The text goes into the script as a JSON literal, so quotes in it cannot end the string early.
 * Setting `value` from a script fires no event, which is why the input event is sent by hand.
 */
const searchFor = (text: string) =>
  `(() => { const field = document.querySelector('[aria-label="주문 검색"]')
    field.value = ${JSON.stringify(text)}
    field.dispatchEvent(new Event('input', { bubbles: true })) })()`

export const actionSteps: readonly Step[] = [
  {
    name: 'order-confirmed',
    async run(demo) {
      const { smartstore, ownerclan } = demo.standIns
      const order = await newOrder(demo, smartstore.orders)
      const result = await act<ConfirmResult>(demo, 'confirmMarketOrders', [order.productOrderNo])
      // The answer alone is not enough: the order must carry `placedAt` as well.
      if (result.confirmed.length !== 1 || !order.placedAt) throw new Error(JSON.stringify(result))
      // Goods that the supplier's warehouse has an item for must still be ordered there, so the
      // board expects 발주대기; other goods go straight to 발송대기.
      const isSupplied = ownerclan.warehouse.itemFor(order.goods) !== undefined
      return expectSeen(demo, order, isSupplied ? '발주대기' : '발송대기')
    },
  },
  {
    name: 'invoice-registered',
    async run(demo) {
      const order = await newOrder(demo, demo.standIns.smartstore.orders)
      const result = await act<InvoiceResult>(demo, 'registerInvoices', invoice(order), {
        confirmFirst: true,
      })
      if (result.registered.length !== 1 || !order.invoiceNo) throw new Error(JSON.stringify(result))
      return expectSeen(demo, order, '배송중')
    },
  },
  {
    name: 'cancel-approved',
    async run(demo) {
      const { orders, center } = demo.standIns.smartstore
      const order = await newOrder(demo, orders, ({ productOrderNo }) =>
        center.events.get('buyer-cancels')?.run({ productOrderNo }),
      )
      const result = await act<CancelApprovalResult>(demo, 'approveCancel', [order.productOrderNo])
      if (result.approved.length !== 1) throw new Error(JSON.stringify(result))
      return expectSeen(demo, order, '취소요청')
    },
  },
  {
    name: 'uncertain-shown',
    async run(demo) {
      const { smartstore } = demo.standIns
      const order = await newOrder(demo, smartstore.orders)
      // The dispatch call loses its ending until `works()` is called, so the application cannot
      // learn from the answer whether the invoice arrived.
      const works = smartstore.center.fail(EXECUTE, { ending: 'dropped' })
      const result = await act<InvoiceResult>(demo, 'registerInvoices', invoice(order), {
        confirmFirst: true,
      })
      works()
      const { dispatched } = smartstore.executions(order.productOrderNo)
      // Exactly one dispatch is right: 0 would mean that the request never took effect, 2 that it
      // was sent again although its outcome was unknown.
      if (result.uncertain.length !== 1 || dispatched !== 1) {
        throw new Error(`Sent ${dispatched} times: ${JSON.stringify(result)}`)
      }
      const text = '결과 확인 필요'
      // Only the rows in sight are drawn.
      await demo.application.page(searchFor(order.purchase.orderNo))
      const shown = `document.querySelector('.order-table').textContent.includes(${JSON.stringify(text)})`
      await until(() => demo.application.page(shown), `the board says ${text}`)
      await demo.picture('uncertain')
      await demo.application.page(searchFor(''))
      return text
    },
  },
]
