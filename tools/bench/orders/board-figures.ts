import { someOrders } from '../../../renderer/testing/orders'
import { someBackend } from '../../../renderer/testing/fake-backend'
import { openStage } from '../../../renderer/testing/stage'
import { classifyOrderLine } from '../../../shared/orders/order-category'
import { orderGroups } from '../../../shared/orders/workboard'
import { drawnKeys, watchKeys } from '../drawn-keys'
import type { Figure, FigureGroup } from '../figure'
import { median, medianOf, timed } from '../measure'
import { longestTask } from '../page-tasks'

const ORDERS = 5000
const KEYS = 50
/** A month of forty stores with 1,500 orders a day. */
const MOST_ORDERS = 43_000

export const boardFigures: FigureGroup = {
  async orderRules() {
    const { orders } = someOrders(someBackend().stores, 2 * ORDERS)
    const work = () => {
      for (const line of orders) Object.assign(line, classifyOrderLine(line))
      return orderGroups(orders)
    }
    return [
      {
        name: 'orders-classify-and-group-10000',
        value: await medianOf(9, () => timed(work)),
        unit: 'ms',
        goal: 50,
      },
    ]
  },

  async board() {
    const stage = await openStage()
    const backend = someBackend()
    backend.orders = someOrders(backend.stores, ORDERS)
    const screen = await stage.open({ backend, before: watchKeys('beforeinput') })
    const { page } = screen
    await screen.press('전체')
    await screen.press('구매확정 숨기기')
    await screen.press('주문 검색')
    const words = '텀블러 의자 김다솜 '
    for (let key = 0; key < KEYS; key++) {
      if (key % 4 === 3) await page.keyboard.press('Backspace')
      else await page.keyboard.sendCharacter(words[key % words.length] ?? '')
      await screen.holds(`drawn.length === ${key + 1}`)
      if (key % 8 === 7) await page.evaluate(`document.querySelector('[type=search]').select()`)
    }
    const keys = await drawnKeys(screen)

    await page.evaluate(`(() => {
      const field = document.querySelector('[type=search]')
      field.value = ''
      field.dispatchEvent(new Event('input'))
    })()`)
    await page.mouse.move(700, 600)
    const scrolling = await longestTask(page, async () => {
      for (let turn = 0; turn < 120; turn++) {
        await page.mouse.wheel({ deltaY: turn % 3 === 2 ? 8000 : 700 })
      }
    })
    const scrolled = Number(await page.evaluate(`document.querySelector('.order-table').scrollTop`))
    await stage.close()
    if (scrolled < 10_000) throw new Error('The list did not scroll')
    return [
      { name: 'board-search-key-median', value: median(keys), unit: 'ms', goal: 50 },
      { name: 'board-search-key-worst', value: Math.max(...keys), unit: 'ms', goal: 100 },
      { name: 'board-scroll-longest-task', value: scrolling, unit: 'ms of work', goal: 50 },
    ]
  },

  /** What happens in a purchase, a collection and a chat, while the seller looks at the board of the busiest shop. */
  async busiestBoard() {
    const stage = await openStage()
    const backend = someBackend({ stores: 40 })
    const orders = { ...someOrders(backend.stores, MOST_ORDERS), number: 1 }
    backend.orders = orders
    const screen = await stage.open({ backend })
    await screen.sees('할 일 전체')
    await screen.holds(`/[1-9],\\d{3}/.test(document.querySelector('.workboard').innerText)`)
    const { stores, ...state } = { ...orders, orders: undefined }
    const length = orders.orders.length
    await screen.page.evaluate(`{
      const line = ${JSON.stringify(orders.orders[0])}
      let number = 1
      globalThis.happens = {
        purchase() {
          const changed = { ...line, autoOrder: { state: 'placed', at: ++number } }
          const state = ${JSON.stringify({ ...state, stores })}
          tellPage('orders:updated', { ...state, number, orders: [changed, [1, ${length}]] })
        },
        progress: () => tellPage('orders:progress', { running: true, full: true, stores: [], phase: 'stores' }),
        inquiry: () => tellPage('inquiries:updated', ${JSON.stringify(backend.inquiries)}),
      }
    }`)
    const figures: Figure[] = []
    for (const [name, goal] of [
      ['purchase', 100],
      ['progress', 16],
      ['inquiry', 16],
    ] as const) {
      const value = await screen.page.evaluate(`Array.from({ length: 11 }, () => {
        const start = performance.now()
        happens.${name}()
        document.body.getBoundingClientRect()
        return performance.now() - start
      }).sort((a, b) => a - b)[5]`)
      figures.push({ name: `busiest-board-${name}`, value: Number(value), unit: 'ms', goal })
    }
    await stage.close()
    return figures
  },
}
