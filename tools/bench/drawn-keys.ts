import type { Screen } from '../../renderer/testing/screen'

/** For `before` of a screen: measures the time from each such event to the frame that shows its effect. */
export const watchKeys = (event: 'beforeinput' | 'keydown') => `
  globalThis.drawn = []
  addEventListener('${event}', ({ timeStamp }) => {
    requestAnimationFrame(() => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => drawn.push(performance.now() - timeStamp)
      port2.postMessage('')
    })
  }, true);`

/** The times measured so far, in milliseconds. */
export const drawnKeys = async ({ page }: Screen): Promise<number[]> =>
  Array.from(Object.values(Object(await page.evaluate('drawn'))), Number)
