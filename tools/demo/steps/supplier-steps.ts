/*
 * Checks how the order board and the supplier's warehouse agree, and buys orders through the
 * dialog and through a direct call. The buying steps start with a fresh order from newOrder, so
 * they don't depend on which orders are already there. The dialog steps then go through
 * openPurchase and buy, while the crash step calls the action itself and replaces the application
 * in the shared demo. What counts as bought is read from the warehouse and not only from the
 * board.
 */
import { MINUTE } from '../../../shared/base/time'
import type { OrderLine } from '../../../shared/orders/order-line'
import { buyFor } from '../../../stand-ins/bought-goods'
import type { Order } from '../../../stand-ins/orders/order'
import { stores } from '../../../stand-ins/seed'
import { until } from '../../until'
import { collect, collectStore, snapshotOf } from './order-steps'
import { press, searchFor, sees } from '../page-actions'
import type { Demo, Step } from './step'

const [living] = stores
const GRAPHQL = 'POST /v1/graphql'

/** A new order of an item that the supplier sells. Its buyer has no other on the board. */
async function newOrder(demo: Demo, before = (_order: Order) => {}): Promise<OrderLine> {
  const { smartstore, ownerclan } = demo.standIns
  // Orders are added until one has goods that the warehouse knows. The ones passed over stay in
  // the store and are collected too.
  let order = smartstore.orders.addPaid(living.naverAccountId)
  while (ownerclan.warehouse.itemFor(order.goods) === undefined) {
    order = smartstore.orders.addPaid(living.naverAccountId)
  }
  // Only the number tells then whether the order was bought.
  order.purchase.buyer = { ...order.purchase.buyer, name: `손님${order.productOrderNo.slice(-5)}` }
  // Runs after the buyer got the new name and before the application collects the order, so a
  // purchase prepared here carries that name and is already there when the board first shows the
  // line.
  before(order)
  const { orders } = await collectStore(demo, living.storeId)
  const line = orders.find(({ productOrderNo }) => productOrderNo === order.productOrderNo)
  // An order that did not arrive fails here too, with undefined as its state.
  if (line?.ownerclan?.state !== 'not-ordered') {
    throw new Error(`The new order shows as ${line?.ownerclan?.state}: ${line?.ownerclan?.message}`)
  }
  return line
}

/**
 * Builds the call as text for the page, without the leading object: for the store "s", the order
 * "o" and the line "p" it ends in ("s", "o", ["p"]). The caller puts `kovela.` in front.
 */
const call = (name: string, { storeId, orderNo, productOrderNo }: OrderLine) =>
  `actions.${name}(${JSON.stringify(storeId)}, ${JSON.stringify(orderNo)}, [${JSON.stringify(productOrderNo)}])`

/** Opens the dialog in which the order is bought. */
async function openPurchase({ application }: Demo, { orderNo, receiverName = '' }: OrderLine) {
  await application.page(searchFor(orderNo))
  await sees(application, receiverName)
  await press(application, 'OC 발주')
  await sees(application, '상품 원가')
}

/** Presses the button that buys, and waits until the board shows what was bought. */
async function buy(demo: Demo, line: OrderLine) {
  const { application } = demo
  // The board has a button with the same text, so only open dialogs are searched, and the last
  // match is taken.
  const button = `[...document.querySelectorAll('dialog[open] button')]
    .findLast((button) => button.textContent === 'OC 발주')`
  // Without a button the result is undefined, which is not false either, so this waits both for
  // the button and for it to be enabled.
  await until(
    async () => (await application.page(`${button}?.disabled`)) === false,
    'the order can be bought',
  )
  await application.page(`${button}.click()`)
  const state = async () => (await lineNow(demo, line))?.ownerclan?.state
  await until(async () => (await state()) === 'ordered', 'the board shows the purchase')
  // The board would look the same after two purchases. Only the warehouse tells whether there was
  // exactly one.
  const [purchase, ...others] = demo.standIns.ownerclan.warehouse.boughtFor(line.orderNo)
  if (purchase === undefined || others.length > 0) throw new Error('It was not bought once')
  return purchase.key
}

/**
 * Reads the board anew at each call; undefined when the line is not on it.
 */
const lineNow = async (demo: Demo, { productOrderNo }: OrderLine) =>
  (await snapshotOf(demo)).orders.find((line) => line.productOrderNo === productOrderNo)

export const supplierSteps: readonly Step[] = [
  {
    name: 'supplier-order-matched',
    async run(demo) {
      const { warehouse } = demo.standIns.ownerclan
      const { orders } = await snapshotOf(demo)
      const matched = orders.filter(({ ownerclan }) => ownerclan?.state === 'ordered')
      const wrong = matched.find(({ orderNo }) => warehouse.boughtFor(orderNo).length === 0)
      if (matched.length === 0) throw new Error('No order shows as bought')
      if (wrong !== undefined) throw new Error(`${wrong.orderNo} shows as bought, and was not`)
      return matched.length
    },
  },
  {
    name: 'margin-shown',
    async run(demo) {
      const { orders } = await snapshotOf(demo)
      const earned = orders.filter(({ margin }) => margin?.basis === 'actual').length
      // The backslash is doubled because the template literal takes one away: the page gets \d. A
      // cell with "마진 -1,200원" yields that text, and a table without such a cell yields an empty
      // string, which keeps the wait going.
      const shown = `[...document.querySelectorAll('.order-table td')]
        .map((cell) => /마진 -?[\\d,]+원/.exec(cell.textContent)?.[0]).find(Boolean) ?? ''`
      let text = ''
      await until(async () => (text = await demo.application.page<string>(shown)) !== '', 'a margin is shown')
      await demo.picture('margins')
      return `${earned}, ${text}`
    },
  },
  {
    name: 'supplier-ordered',
    async run(demo) {
      const line = await newOrder(demo)
      await openPurchase(demo, line)
      await demo.picture('supplier-order')
      return buy(demo, line)
    },
  },
  {
    name: 'namesake-ordered',
    async run(demo) {
      const { application, standIns } = demo
      // The buyer has ordered the same before, and that was bought at the supplier's own site.
      const line = await newOrder(demo, (order) => {
        const [purchase] = buyFor(standIns.ownerclan.warehouse, living, order.purchase, [order], '')
        // Sets the purchase 15 minutes back, so that it is older than the one this step makes.
        if (purchase) purchase.createdAt -= 15 * MINUTE
      })
      await openPurchase(demo, line)
      await sees(application, '수취인과 상품·수량이 같은 오너클랜 주문이 있습니다.')
      await demo.picture('namesake')
      await application.page(`[...document.querySelectorAll('dialog[open] label')]
        .find((label) => label.textContent.includes('새로 OC 발주')).click()`)
      return buy(demo, line)
    },
  },
  {
    name: 'bought-once-after-crash',
    async run(demo) {
      const { api, warehouse } = demo.standIns.ownerclan
      const line = await newOrder(demo)
      // Earlier steps may have made such calls. With 2 before, the wait below is for the third.
      const before = api.calls(`${GRAPHQL} CreateOrder`).length
      // The supplier carries the purchase out but sends no answer, so the application can't know
      // that it succeeded.
      api.fail(`${GRAPHQL} CreateOrder`, { carriedOut: true, ending: 'silence', times: 1 })
      // Nobody waits for this: the application is killed before it has an answer.
      demo.application.page(`void kovela.${call('placeOwnerclanOrder', line)}`).catch(() => {})
      // Killing the application earlier could end it before the purchase was made, and there would
      // be nothing to buy twice.
      await api.arrived(`${GRAPHQL} CreateOrder`, before + 1)
      await demo.application.kill()
      // Later steps read the application from the demo, so the new one has to take the place of
      // the killed one.
      demo.application = demo.launch('first')
      await demo.application.waitFor('page-shown')
      await collect(demo, 'orders.refresh()')
      const again = await demo.application.page<{ ok: boolean; error?: { code: string } }>(
        `kovela.${call('placeOwnerclanOrder', line)}`,
      )
      const bought = warehouse.boughtFor(line.orderNo).length
      // The second attempt must be refused, and the warehouse must still hold the one purchase
      // from before the crash.
      if (again.ok || bought !== 1) throw new Error(`It was bought ${bought} times`)
      return again.error?.code ?? ''
    },
  },
]
