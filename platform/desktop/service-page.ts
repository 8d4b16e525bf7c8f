import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'puppeteer-core'
import type { BrowserProcess } from '../chromium/parts'

/** Closed when nobody has needed it for so long. */
const KEPT_MS = 60_000

/**
 * A hidden page of our own through which the browser answers for the system: it may show notices and see the screens.
 * It is opened on the first need and shared.
 */
export class ServicePage {
  #opened: Promise<{ page: Page; close: () => Promise<unknown> }> | undefined
  #users = 0
  #timer: NodeJS.Timeout | undefined
  #told: (id: number, event: string) => void = () => {}

  constructor(
    private readonly deps: {
      browser: BrowserProcess
      dataFolder: string
    },
  ) {
    deps.browser.onDied(() => {
      this.#opened = undefined
    })
  }

  /** Hears what scripts of the page say with `tell(id, event)`. */
  onTold(listener: (id: number, event: string) => void): void {
    this.#told = listener
  }

  /** The page stays until `release` has been called as often as this. */
  async hold(): Promise<Page> {
    this.#users += 1
    clearTimeout(this.#timer)
    this.#opened ??= this.#open()
    const opened = this.#opened
    try {
      return (await opened).page
    } catch (error) {
      if (this.#opened === opened) this.#opened = undefined
      throw error
    }
  }

  release(): void {
    this.#users -= 1
    if (this.#users > 0) return
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.close(), KEPT_MS)
    this.#timer.unref()
  }

  close(): void {
    clearTimeout(this.#timer)
    const opened = this.#opened
    this.#opened = undefined
    opened?.then(({ close }) => close()).catch(() => {})
  }

  async #open() {
    const { browser, dataFolder } = this.deps
    const root = await browser.root()
    const { browserContextId } = await root.send('Target.createBrowserContext')
    const close = () => root.send('Target.disposeBrowserContext', { browserContextId })
    try {
      for (const name of ['notifications', 'window-management']) {
        await root.send('Browser.setPermission', {
          permission: { name },
          setting: 'granted',
          browserContextId,
        })
      }
      const page = await browser.hiddenPage(browserContextId)
      await page.exposeFunction('tell', (id: number, event: string) => this.#told(id, event))
      // Both need a page with an address that the browser trusts: a file of ours is one.
      await page.goto(pathToFileURL(blankPage(dataFolder)).href)
      return { page, close }
    } catch (error) {
      await close().catch(() => {})
      throw error
    }
  }
}

/** An empty page in a file of its own, for what the application's own page does not show. */
export function blankPage(dataFolder: string): string {
  const file = join(dataFolder, 'blank.html')
  writeFileSync(file, '<!doctype html><meta charset="utf-8">')
  return file
}
