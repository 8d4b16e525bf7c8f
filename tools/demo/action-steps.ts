import type { CancelApprovalResult, ConfirmResult, InvoiceResult } from '../../shared/orders/action-results'
import { stores } from '../../stand-ins/seed'
import { until } from '../until'
import { ask } from './ask'
import { collect, snapshotOf } from './order-steps'
import type { Demo, Step } from './steps'

const [{ storeId, naverAccountId }] = stores
const EXECUTE = 'POST /o/sale/delivery/dispatch2'

/** Calls an order action as the dialogs do. */
const act = <Result>({ application }: Demo, name: string, ...rest: unknown[]) =>
  ask<Result>(
    application,
    `actions.${name}(${[storeId, ...rest].map((one) => JSON.stringify(one)).join(', ')})`,
  )

/** A buyer orders, and the board shows it. */
async function newOrder(demo: Demo) {
  const order = demo.standIns.smartstore.orders.addPaid(naverAccountId)
  await collect(demo, `orders.refreshStoreOrders(${JSON.stringify(storeId)})`)
  return order
}

const invoice = (productOrderNo: string) => [
  { productOrderNo, trackingNumber: '6012-3456-7890', deliveryCompanyCode: 'CJGLS' },
]

const searchFor = (text: string) =>
  `(() => { const field = document.querySelector('[aria-label="주문 검색"]')
    field.value = ${JSON.stringify(text)}
    field.dispatchEvent(new Event('input', { bubbles: true })) })()`

async function expectSeen(demo: Demo, productOrderNo: string, category: string) {
  const line = (await snapshotOf(demo)).orders.find((one) => one.productOrderNo === productOrderNo)
  if (line?.category !== category) throw new Error(`The board shows ${line?.category}, not ${category}`)
  return category
}

export const actionSteps: readonly Step[] = [
  {
    name: 'order-confirmed',
    async run(demo) {
      const order = await newOrder(demo)
      const result = await act<ConfirmResult>(demo, 'confirmMarketOrders', [order.productOrderNo])
      if (result.confirmed.length !== 1 || !order.placedAt) throw new Error(JSON.stringify(result))
      const isSupplied = demo.standIns.ownerclan.warehouse.itemFor(order.goods) !== undefined
      return expectSeen(demo, order.productOrderNo, isSupplied ? '발주대기' : '발송대기')
    },
  },
  {
    name: 'invoice-registered',
    async run(demo) {
      const order = await newOrder(demo)
      const items = invoice(order.productOrderNo)
      const result = await act<InvoiceResult>(demo, 'registerInvoices', items, { confirmFirst: true })
      if (result.registered.length !== 1 || !order.invoiceNo) throw new Error(JSON.stringify(result))
      return expectSeen(demo, order.productOrderNo, '배송중')
    },
  },
  {
    name: 'cancel-approved',
    async run(demo) {
      const { productOrderNo } = demo.standIns.smartstore.orders.addPaid(naverAccountId)
      demo.standIns.smartstore.center.events.get('buyer-cancels')?.run({ productOrderNo })
      await collect(demo, `orders.refreshStoreOrders(${JSON.stringify(storeId)})`)
      const result = await act<CancelApprovalResult>(demo, 'approveCancel', [productOrderNo])
      if (result.approved.length !== 1) throw new Error(JSON.stringify(result))
      return expectSeen(demo, productOrderNo, '취소요청')
    },
  },
  {
    name: 'uncertain-shown',
    async run(demo) {
      const { smartstore } = demo.standIns
      const { productOrderNo, purchase } = await newOrder(demo)
      const works = smartstore.center.fail(EXECUTE, { ending: 'dropped' })
      const items = invoice(productOrderNo)
      const result = await act<InvoiceResult>(demo, 'registerInvoices', items, { confirmFirst: true })
      works()
      const { dispatched } = smartstore.executions(productOrderNo)
      if (result.uncertain.length !== 1 || dispatched !== 1) {
        throw new Error(`Sent ${dispatched} times: ${JSON.stringify(result)}`)
      }
      const text = '결과 확인 필요'
      // Only the rows in sight are drawn.
      await demo.application.page(searchFor(purchase.orderNo))
      const shown = `document.querySelector('.order-table').textContent.includes(${JSON.stringify(text)})`
      await until(() => demo.application.page(shown), `the board says ${text}`)
      await demo.picture('uncertain')
      await demo.application.page(searchFor(''))
      return text
    },
  },
]
