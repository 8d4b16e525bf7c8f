/*
 * Wires the real order board and its publishing to a real application window and measures both
 * ends. Reloads show how long the page takes until it has all orders, while an event loop monitor
 * records the main process's longest delay. Then single purchases are laid over the board one by
 * one: the call itself is timed in the main process, and a ticker in the page records how long
 * drawing blocked it.
 */
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { OrderBoard } from '../../../main/orders/order-board'
import { PublishedOrders } from '../../../main/orders/published-orders'
import { noSupplier } from '../../../main/orders/supplier'
import { answerRequests } from '../../../main/app/requests'
import bridge from '../../../page-bridge/bridge?text'
import { blankPage } from '../../../platform/desktop/service-page'
import { testBrowser } from '../../../platform/chromium/test-browser'
import { ChromiumAppWindow } from '../../../platform/chromium/windows/app-window'
import { handlersOf, someBackend } from '../../../renderer/testing/fake-backend'
import { someOrders } from '../../../renderer/testing/orders'
import type { Handlers } from '../../../shared/bridge-contract'
import { buildPage } from '../../build-page.mjs'
import type { Figure, FigureGroup } from '../figure'
import { median } from '../measure'

/** A month of forty stores with 1,500 orders a day. */
const ORDERS = 43_000
const TIMES = 9

const NANOSECONDS = 1_000_000

export const busiestBoardFigures: FigureGroup = {
  /** The busiest shop's orders on their way from the main process to the seller's eyes, in the real window. */
  async busiestBoard() {
    const setup = await testBrowser()
    await buildPage(setup.folder, { release: true })
    const backend = someBackend({ stores: 40 })
    const bought = new Set<string>()
    // This and the board refer to each other, and emit also needs the window. The functions read
    // those constants only when called, so neither may be called before its constant has been set.
    const published = new PublishedOrders({
      current: () => board.current,
      emit: (update) => window.emit('orders:updated', update),
    })
    const board: OrderBoard = new OrderBoard({
      clock: { now: Date.now },
      supplier: noSupplier,
      // The board's lines get their purchase from the bought set, so an order has to be added
      // there before layOver is called for it.
      mark(line) {
        if (bought.has(line.orderNo)) line.autoOrder = { state: 'placed', at: bought.size }
      },
      changed: published.changed,
      publish: published.tell,
    })
    const snapshot = someOrders(backend.stores, ORDERS)
    board.change(snapshot)
    const { orders, ...others } = handlersOf(backend)
    // Takes the two reading calls from the published orders instead of the fake backend, so the
    // page gets what the board has really published.
    const own = { ...others, orders: { ...orders, get: published.get, getMore: published.getMore } }
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the page asks for no others
    const answer = answerRequests(own as Handlers, { asUser: (work) => work(), complete: false })
    const window = new ChromiumAppWindow(
      {
        file: join(setup.folder, 'index.html'),
        bridge,
        title: 'kovela',
        bounds: { width: 1440, height: 900 },
        show: true,
        onCall: answer,
      },
      {
        browser: setup.browser,
        blankPage: () => blankPage(setup.folder),
        isLeaving: setup.windows.isLeaving,
        openOutside() {},
      },
    )
    await window.loaded
    const figures: Figure[] = []
    const delay = monitorEventLoopDelay({ resolution: 1 })
    // Enabled after the window has loaded and read before it is disabled, so the maximum covers
    // the first full drawing and the three reloads, not the start.
    delay.enable()
    /** Resolves when the page has drawn what this work has caused. */
    const drawn = (work: string, isDone: string) =>
      window.page.run<number>(`new Promise((resolve) => {
        const began = performance.now()
        const look = () => {
          if (${isDone}) resolve(performance.now() - began)
          else requestAnimationFrame(look)
        }
        ${work}
        look()
      })`)
    // The page may show part of the orders first. Only a total from 40,000 to 49,999 matches, so
    // 43,000 ends the wait and 9,000 does not.
    const whole = `/전체\\s*4\\d,\\d{3}/.test(document.querySelector('.workboard')?.innerText)`
    // Waits for the first full board without counting it; the figure comes from the reloads.
    await drawn('', whole)
    const opening: number[] = []
    for (let time = 0; time < 3; time++) {
      const began = performance.now()
      await window.reload()
      await drawn('', whole)
      opening.push((performance.now() - began) / 1000)
    }
    figures.push({ name: 'busiest-board-whole', value: median(opening), unit: 's', goal: 2 })
    // The monitor counts in nanoseconds: 85,000,000 / 1,000,000 = 85 ms.
    figures.push({
      name: 'busiest-board-holds-up-main-process',
      value: delay.max / NANOSECONDS,
      unit: 'ms',
      goal: 100,
    })
    delay.disable()
    // A timer that starts itself again. While the page is busy it can't fire, so the longest gap
    // between two ticks is the longest time the page was blocked, plus the timer's own small
    // delay.
    await window.page.run(`{
      globalThis.longest = 0
      let last = performance.now()
      const tick = () => {
        const now = performance.now()
        longest = Math.max(longest, now - last)
        last = now
        setTimeout(tick)
      }
      tick()
    }`)
    const [blocked, told]: [number[], number[]] = [[], []]
    for (const { orderNo } of snapshot.orders.slice(0, TIMES)) {
      // Forgets the gaps from before this purchase; void keeps the value from being returned.
      await window.page.run('void (longest = 0)')
      bought.add(orderNo)
      const began = performance.now()
      board.layOver([{ orderNo }])
      told.push(performance.now() - began)
      // layOver returns before the page has drawn, so the page gets half a second to do it before
      // its longest gap is read.
      await new Promise((resolve) => setTimeout(resolve, 500))
      blocked.push(await window.page.run<number>('longest'))
    }
    figures.push({ name: 'busiest-board-tell-purchase', value: median(told), unit: 'ms', goal: 50 })
    figures.push({ name: 'busiest-board-draw-purchase', value: median(blocked), unit: 'ms', goal: 100 })
    await setup.close()
    return figures
  },
}
