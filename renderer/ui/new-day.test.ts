import { expect, test } from 'vitest'
import { someOrders } from '../testing/orders'
import { someBackend } from '../testing/fake-backend'
import { stage } from '../testing/test-stage'

/** Runs the page's timers without waiting, and lets a test move the date forward. */
const clock = `
  const every = setInterval
  setInterval = (work, time) => every(work, time / 1000)
  const Real = Date
  globalThis.daysLater = 0
  const now = () => Real.now() + daysLater * 86400000
  Date = class extends Real {
    constructor(...given) { given.length > 0 ? super(...given) : super(now()) }
    static now = now
  }`

test('a board that stands open overnight shows in the morning what is due then', async () => {
  const backend = someBackend()
  backend.orders = someOrders(backend.stores, 1)
  const [line] = backend.orders.orders
  Object.assign(line!, {
    productOrderStatus: 'PAYED',
    section: 'action',
    category: '신규주문',
    claimStatus: undefined,
    dispatchDueAt: Date.now() + 2 * 86_400_000,
  })
  const screen = await stage.open({ backend, before: clock })
  const due = `document.querySelector('.order-row .due')?.innerText`
  await screen.holds(`${due} === 'D-2'`)
  await screen.page.evaluate('daysLater = 2')
  await screen.holds(`${due} === 'D-day'`)
  expect(await screen.page.evaluate(due)).toBe('D-day')
})
