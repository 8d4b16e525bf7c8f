import { AsyncResource } from 'node:async_hooks'
import type { Browser, CDPSession, Page } from 'puppeteer-core'
import type { FailedBrowser } from '../../failed-browser'
import type { Unsubscribe } from '../../shell'
import { BrowserLauncher, endOf, kill, type LaunchedBrowser, type LauncherOptions } from './browser-launcher'
import { drive } from './driver.mjs'
import { watchForSilence } from './silence'
import { Listeners } from '../../listeners'
import { refuseWindows } from '../windows/page'
import type { PageTarget, PageTargets } from '../windows/page-targets'
import type { BrowserProcess } from '../parts'

interface Running extends LaunchedBrowser {
  /** The driver's full view of the browser, which only hidden pages need. */
  driver?: Promise<Browser>
}

/**
 * Without it, all later events of the browser would run in the async context of the work that started it first, and a
 * job in a marketplace's lane would seem to cause them.
 */
const apart = new AsyncResource('Browser')

export class ChromiumProcess implements BrowserProcess {
  /** Returns the user agent for all pages. Takes effect with the next start. */
  userAgent: ((version: string) => string) | undefined
  /** Empty until the first start. */
  version = ''
  /** Settles when its program runs, or could not be started. */
  launched: Promise<unknown> = Promise.resolve()
  #running: Promise<Running> | undefined
  #closing = false
  readonly #onDied = new Listeners<[how: string]>()
  readonly #launcher: BrowserLauncher
  #tellLaunched = () => {}

  constructor(options: Omit<LauncherOptions, 'userAgent' | 'begun'>) {
    this.#launcher = new BrowserLauncher({
      ...options,
      userAgent: (version) => this.userAgent?.(version),
      begun: (version) => {
        this.version = version
        this.#tellLaunched()
      },
    })
  }

  /** Those that were tried at the last start, when none of them served. */
  get failed(): readonly FailedBrowser[] {
    return this.#launcher.failed
  }

  async root(): Promise<CDPSession> {
    return (await this.#run()).root
  }

  async targets(): Promise<PageTargets> {
    return (await this.#run()).targets
  }

  /** Opens a window without tabs and address bar, and starts the browser with it if it is not running. */
  async openApp(address: string): Promise<PageTarget> {
    if (this.#running === undefined) {
      const { targets } = await this.#run(address)
      return targets.openApp(async () => {})
    }
    const { started, targets } = await this.#running
    return targets.openApp(async () => started.openApp(address))
  }

  async hiddenPage(contextId: string): Promise<Page> {
    const running = await this.#run()
    running.driver ??= drive(running.connection)
    const [driver, targetId] = await Promise.all([running.driver, running.targets.createHidden(contextId)])
    await running.connection.send('Target.attachToTarget', { targetId, flatten: true })
    const target = await driver.waitForTarget((one) => Reflect.get(one, '_targetId') === targetId, {
      timeout: 10_000,
    })
    const page = await target.asPage()
    // The window would be closed at once, and the page would wait for it. So `window.open` returns null instead.
    await page.evaluateOnNewDocument(refuseWindows)
    page.on('dialog', (dialog) => {
      const answer = dialog.type() === 'beforeunload' ? dialog.accept() : dialog.dismiss()
      answer.catch(() => {})
    })
    return page
  }

  onDied(listener: (how: string) => void): Unsubscribe {
    return this.#onDied.add(listener)
  }

  async close(): Promise<void> {
    const running = await this.#running?.catch(() => undefined)
    if (running === undefined) return
    this.#closing = true
    running.root.send('Browser.close').catch(() => {})
    await endOf(running.started, 5_000).catch(() => kill(running.started))
  }

  #run(app?: string): Promise<Running> {
    if (this.#running !== undefined) return this.#running
    this.launched = new Promise<void>((resolve) => {
      this.#tellLaunched = resolve
    })
    const running: Promise<Running> = apart.runInAsyncScope(() => this.#launcher.launch(app))
    this.#running = running
    this.#closing = false
    running.then(
      (launched) => this.#awaitEnd(running, launched),
      () => {
        this.#forget(running)
        this.#tellLaunched()
      },
    )
    return running
  }

  #awaitEnd(running: Promise<Running>, { started, targets, root }: Running): void {
    const ask = () => root.send('Browser.getVersion')
    const stopAsking = watchForSilence(ask, () => kill(started))
    started.transport.closed
      .then(async () => {
        stopAsking()
        const how = await endOf(started, 1_000).catch(() => 'no answer')
        this.#forget(running)
        targets.endAll({ lost: !this.#closing })
        if (!this.#closing) this.#onDied.call(how)
        return undefined
      })
      .catch(() => {})
  }

  #forget(running: Promise<Running>): void {
    if (this.#running === running) this.#running = undefined
  }
}
