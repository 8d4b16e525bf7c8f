import type { BrowserProcess, Connections } from '../parts'

/** The browser's own page about its connections, which is the only way to close some of them. */
const ADDRESS = 'chrome://net-internals/#sockets'

export function connectionsOf(browser: BrowserProcess, contextId: string): Connections {
  const opening = browser.hiddenPage(contextId)
  const ready = opening.then(async (page) => {
    await page.goto(ADDRESS, { waitUntil: 'domcontentloaded', timeout: 5_000 })
    return page
  })
  ready.catch(() => {})
  return {
    async closeIdle() {
      const page = await ready
      await page.evaluate(`chrome.send('closeIdleSockets')`)
    },
    end() {
      opening.then((page) => page.close()).catch(() => {})
    },
  }
}
