import { openStage } from '../../renderer/testing/stage'
import { someBackend } from '../../renderer/testing/fake-backend'
import { someOrders } from '../../renderer/testing/orders'
import { buildPage } from '../build-page.mjs'
import type { FigureGroup } from './figure'
import { inFolder, median } from './measure'

const RUNS = 9

/**
 * Runs before the page's own script. Notes when that begins (its first step is to add a listener), when the last part of
 * the home has been added, and all layout shifts.
 */
const watch = `
  const { addEventListener } = globalThis
  globalThis.addEventListener = (...args) => {
    globalThis.began ??= performance.now()
    addEventListener(...args)
  }
  globalThis.shift = 0
  new PerformanceObserver((list) => {
    for (const { value } of list.getEntries()) shift += value
  }).observe({ type: 'layout-shift', buffered: true })
  new MutationObserver((_, observer) => {
    if (document.querySelector('.status-bar') === null) return
    observer.disconnect()
    globalThis.usable = performance.now() - began
  }).observe(document, { childList: true, subtree: true })`

export const pageFigures: FigureGroup = {
  page: () =>
    inFolder(async (folder) => {
      // As people install it.
      await buildPage(folder, { release: true })
      const stage = await openStage({ folder })
      const backend = () => someBackend({ stores: 40 })
      const [usable, shifts, pushes]: [number[], number[], number[]] = [[], [], []]
      for (let run = 0; run < RUNS; run++) {
        // One after another, so that they do not slow each other down.
        const screen = await stage.open({ backend: backend(), before: watch })
        await screen.holds(
          `globalThis.usable !== undefined && document.querySelector('.version-button')?.hidden === false`,
        )
        await screen.page.evaluate('new Promise((resolve) => setTimeout(resolve, 300))')
        usable.push(Number(await screen.page.evaluate('usable')))
        shifts.push(Number(await screen.page.evaluate('shift')))
        const snapshots = [399, 400].map((orders) => someOrders(screen.backend.stores, orders))
        pushes.push(
          Number(
            await screen.page.evaluate(`(() => {
              const snapshots = ${JSON.stringify(snapshots)}
              const times = Array.from({ length: 11 }, (_, push) => {
                const start = performance.now()
                tellPage('orders:updated', snapshots[push % 2])
                document.body.getBoundingClientRect()
                return performance.now() - start
              })
              return times.sort((a, b) => a - b)[5]
            })()`),
          ),
        )
        await screen.close()
      }
      await stage.close()
      return [
        { name: 'page-usable', value: median(usable), unit: 'ms', goal: 150 },
        { name: 'page-layout-shift', value: Math.max(...shifts), unit: 'share of the page', goal: 0 },
        { name: 'page-snapshot-40-stores', value: median(pushes), unit: 'ms', goal: 16 },
      ]
    }),
}
