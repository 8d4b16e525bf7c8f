import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'puppeteer-core'
import { endContext } from '../chromium/browser/context-end'
import type { BrowserProcess } from '../chromium/parts'

/** How long the unused page stays open. */
const KEPT_MS = 60_000

/** A hidden page that may show notices and read the screens. It is opened when it is first needed, and shared. */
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

  /** Sets the function that is called when a script of the page calls `tell(id, event)`. */
  onTold(listener: (id: number, event: string) => void): void {
    this.#told = listener
  }

  /** Keeps the page open until `release` has been called as many times as `hold`. */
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
    const close = () => endContext(root, browserContextId)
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
      // Both permissions need a page with a trusted address, such as a file.
      await page.goto(pathToFileURL(blankPage(dataFolder)).href)
      return { page, close }
    } catch (error) {
      await close().catch(() => {})
      throw error
    }
  }
}

/** Returns the path of an empty page. */
export function blankPage(dataFolder: string): string {
  const file = join(dataFolder, 'blank.html')
  try {
    writeFileSync(file, '<!doctype html><meta charset="utf-8">', { flag: 'wx' })
  } catch {
    // It is there already. A window must also open when the disk is full.
  }
  return file
}
