/*
 * Compares the order board with the supplier's warehouse, then buys one order through the dialog
 * and another by a direct call that a crash interrupts. Both purchases begin with newOrder, which
 * collects the store and hands on the line as the board shows it. The last step puts a newly
 * launched application into the shared demo, which is what following steps then use.
 */
import type { OrderLine } from '../../shared/orders/order-line'
import { stores } from '../../stand-ins/seed'
import { until } from '../until'
import { collect, collectStore, snapshotOf } from './order-steps'
import { press, sees } from './page-actions'
import type { Demo, Step } from './steps'

const [living] = stores
const GRAPHQL = 'POST /v1/graphql'

/** A new order of an item that the supplier sells. Its buyer has no other. */
async function newOrder(demo: Demo): Promise<OrderLine> {
  const { smartstore, ownerclan } = demo.standIns
  // Not every order has goods that the warehouse knows, so more are added until one does. The
  // others remain in the store.
  let order = smartstore.orders.addPaid(living.naverAccountId)
  while (ownerclan.warehouse.itemFor(order.goods) === undefined) {
    order = smartstore.orders.addPaid(living.naverAccountId)
  }
  // Only the number tells then whether the order was bought.
  order.purchase.buyer = { ...order.purchase.buyer, name: `손님${order.productOrderNo.slice(-5)}` }
  const { orders } = await collectStore(demo, living.storeId)
  const line = orders.find(({ productOrderNo }) => productOrderNo === order.productOrderNo)
  // The optional chaining lets a missing line fail with the same message, as undefined.
  if (line?.ownerclan?.state !== 'not-ordered') {
    throw new Error(`The new order shows as ${line?.ownerclan?.state}: ${line?.ownerclan?.message}`)
  }
  return line
}

/**
 * JSON.stringify quotes the ids for use as source text in the page. The last argument is a list,
 * here with a single line in it.
 */
const call = (name: string, { storeId, orderNo, productOrderNo }: OrderLine) =>
  `actions.${name}(${JSON.stringify(storeId)}, ${JSON.stringify(orderNo)}, [${JSON.stringify(productOrderNo)}])`

/**
 * Takes a new snapshot each time, so that it can be polled; a line that is gone gives undefined.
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
      // Goes from the board to the warehouse: a line shown as bought must have at least one
      // purchase under its order number.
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
      // The doubled backslash reaches the page as \d. The minus sign is optional, so "마진 500원" and
      // "마진 -500원" both match.
      const shown = `[...document.querySelectorAll('.order-table td')]
        .map((cell) => /마진 -?[\\d,]+원/.exec(cell.textContent)?.[0]).find(Boolean) ?? ''`
      let text = ''
      // The assignment inside the condition keeps the last text read, which the step returns.
      await until(async () => (text = await demo.application.page<string>(shown)) !== '', 'a margin is shown')
      await demo.picture('margins')
      return `${earned}, ${text}`
    },
  },
  {
    name: 'supplier-ordered',
    async run(demo) {
      const { application, standIns } = demo
      const line = await newOrder(demo)
      // Setting the value from a script fires no event, so the input event is sent by hand for the
      // page to notice the search.
      await application.page(`(() => {
        const field = document.querySelector('[type=search]')
        field.value = ${JSON.stringify(line.orderNo)}
        field.dispatchEvent(new Event('input'))
      })()`)
      await sees(application, line.receiverName ?? '')
      await press(application, 'OC 발주')
      await sees(application, '상품 원가')
      await demo.picture('supplier-order')
      // Limited to open dialogs, because the button that opened this one has the same text.
      const buy = `[...document.querySelectorAll('dialog[open] button')]
        .findLast((button) => button.textContent === 'OC 발주')`
      // Compares with false because a missing button gives undefined and must not count as ready.
      await until(
        async () => (await application.page(`${buy}?.disabled`)) === false,
        'the order can be bought',
      )
      await application.page(`${buy}.click()`)
      const state = async () => (await lineNow(demo, line))?.ownerclan?.state
      await until(async () => (await state()) === 'ordered', 'the board shows the purchase')
      // Any second purchase lands in `others` and fails the step, even though the board shows the
      // order as bought.
      const [purchase, ...others] = standIns.ownerclan.warehouse.boughtFor(line.orderNo)
      if (purchase === undefined || others.length > 0) throw new Error('It was not bought once')
      return purchase.key
    },
  },
  {
    name: 'bought-once-after-crash',
    async run(demo) {
      const { api, warehouse } = demo.standIns.ownerclan
      const line = await newOrder(demo)
      // Counted before the call, so that the wait below can't be met by a purchase from an earlier
      // step.
      const before = api.calls(`${GRAPHQL} CreateOrder`).length
      // One call only: the purchase takes place, but its answer never comes. A later call would be
      // answered normally.
      api.fail(`${GRAPHQL} CreateOrder`, { carriedOut: true, ending: 'silence', times: 1 })
      // Nobody waits for this: the application is killed before it has an answer.
      demo.application.page(`void kovela.${call('placeOwnerclanOrder', line)}`).catch(() => {})
      // The crash must come after the supplier has received the purchase; otherwise the second
      // attempt would rightly be the first.
      await api.arrived(`${GRAPHQL} CreateOrder`, before + 1)
      await demo.application.kill()
      demo.application = demo.launch('first')
      await demo.application.waitFor('page-shown')
      // Collects the orders again before the second attempt, as the application was killed without
      // having learned the outcome.
      await collect(demo, 'orders.refresh()')
      const again = await demo.application.page<{ ok: boolean; error?: { code: string } }>(
        `kovela.${call('placeOwnerclanOrder', line)}`,
      )
      const bought = warehouse.boughtFor(line.orderNo).length
      // Both parts are needed: a refusal alone doesn't show that the first purchase exists, and a
      // single purchase doesn't show that the repeat was refused.
      if (again.ok || bought !== 1) throw new Error(`It was bought ${bought} times`)
      return again.error?.code ?? ''
    },
  },
]
