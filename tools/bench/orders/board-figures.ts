/*
 * Measures how the order board copes with many orders. One figure runs the classifying and
 * grouping rules alone; the others open the board in a browser page, type into its search field
 * and then scroll the list. Each key is timed until it is drawn, and scrolling by the longest task
 * it causes.
 */
import { someOrders } from '../../../renderer/testing/orders'
import { someBackend } from '../../../renderer/testing/fake-backend'
import { openStage } from '../../../renderer/testing/stage'
import { classifyOrderLine } from '../../../shared/orders/order-category'
import { orderGroups } from '../../../shared/orders/workboard'
import { drawnKeys, watchKeys } from '../drawn-keys'
import type { FigureGroup } from '../figure'
import { median, medianOf, timed } from '../measure'
import { longestTask } from '../page-tasks'

const ORDERS = 5000
const KEYS = 50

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
      // Every fourth key deletes, so 12 of the 50 keys make the search wider again and the other
      // 38 type a character.
      if (key % 4 === 3) await page.keyboard.press('Backspace')
      else await page.keyboard.sendCharacter(words[key % words.length] ?? '')
      // Waits for each key's drawing, or several keys could share one and the times would not
      // belong to single keys.
      await screen.holds(`drawn.length === ${key + 1}`)
      // With the text selected, the next character replaces it and a new search begins, so the
      // words don't pile up.
      if (key % 8 === 7) await page.evaluate(`document.querySelector('[type=search]').select()`)
    }
    const keys = await drawnKeys(screen)

    // The event tells the page of the emptied field; setting the value alone fires none. Scrolling
    // then has the unfiltered list.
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
    // A list that stands still causes little work and would yield a flattering figure.
    if (scrolled < 10_000) throw new Error('The list did not scroll')
    return [
      { name: 'board-search-key-median', value: median(keys), unit: 'ms', goal: 50 },
      { name: 'board-search-key-worst', value: Math.max(...keys), unit: 'ms', goal: 100 },
      { name: 'board-scroll-longest-task', value: scrolling, unit: 'ms of work', goal: 50 },
    ]
  },
}
