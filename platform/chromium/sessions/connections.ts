import type { Page } from 'puppeteer-core'
import type { BrowserProcess, Connections } from '../parts'

/** The browser's own page about its connections, which is the only way to close some of them. */
const ADDRESS = 'chrome://net-internals/#sockets'
/** Opening it takes longer than most requests, and whoever changes something often changes more. */
const KEPT_MS = 30_000

export function connectionsOf(browser: BrowserProcess, contextId: string): Connections {
  let opening: Promise<Page> | undefined
  let timer: NodeJS.Timeout | undefined

  async function open() {
    const page = await browser.hiddenPage(contextId)
    try {
      await page.goto(ADDRESS, { waitUntil: 'domcontentloaded', timeout: 5_000 })
      return page
    } catch (error) {
      opening = undefined
      page.close().catch(() => {})
      throw error
    }
  }
  function close() {
    opening?.then((page) => page.close()).catch(() => {})
    opening = undefined
  }
  function prepare() {
    clearTimeout(timer)
    timer = setTimeout(close, KEPT_MS).unref()
    opening ??= open()
    opening.catch(() => {})
    return opening
  }
  return {
    prepare: () => void prepare(),
    async closeIdle() {
      const page = await prepare()
      await page.evaluate(`chrome.send('closeIdleSockets')`)
    },
  }
}
