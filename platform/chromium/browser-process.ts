import type { Browser, CDPSession, Page } from 'puppeteer-core'
import type { Unsubscribe } from '../shell'
import { type StartedBrowser, type StartOptions, startBrowser } from './browser-start'
import { withDeadline } from './deadline'
import type { BrowserProcess } from './parts'

interface Running {
  started: StartedBrowser
  browser: Browser
  root: CDPSession
}

const startLimit = 30_000
const commandLimit = 30_000

export class ChromiumProcess implements BrowserProcess {
  #running: Promise<Running> | undefined
  #closing = false
  readonly #onDied = new Set<() => void>()

  constructor(private readonly options: StartOptions) {}

  async root(): Promise<CDPSession> {
    return (await this.#run()).root
  }

  async browser(): Promise<Browser> {
    return (await this.#run()).browser
  }

  /** Opens a window without tabs and address bar; the browser starts with it when it does not run yet. */
  async openApp(address: string): Promise<void> {
    if (this.#running === undefined) {
      await this.#run(address)
      return
    }
    const { started } = await this.#running
    started.openApp(address)
  }

  async hiddenPage(contextId: string): Promise<Page> {
    const { browser, root } = await this.#run()
    const targetId = await createHiddenTarget(root, contextId)
    const target = await browser.waitForTarget((one) => targetIdOf(one) === targetId, { timeout: 10_000 })
    const page = await target.asPage()
    // A window that it opened would never be shown, and the page would wait for it for ever.
    await page.evaluateOnNewDocument('window.open = () => null')
    page.on('dialog', (dialog) => {
      const answer = dialog.type() === 'beforeunload' ? dialog.accept() : dialog.dismiss()
      answer.catch(() => {})
    })
    return page
  }

  onDied(listener: () => void): Unsubscribe {
    this.#onDied.add(listener)
    return () => void this.#onDied.delete(listener)
  }

  async close(): Promise<void> {
    const running = await this.#running?.catch(() => undefined)
    if (running === undefined) return
    this.#closing = true
    const { child } = running.started
    const ended = new Promise<void>((resolve) => {
      if (child.exitCode !== null || child.signalCode !== null) resolve()
      else child.once('exit', () => resolve())
    })
    running.root.send('Browser.close').catch(() => {})
    await withDeadline(ended, 5_000, 'The browser did not end in time.').catch(() => kill(running.started))
  }

  #run(app?: string): Promise<Running> {
    if (this.#running === undefined) {
      const running = this.#start(app)
      this.#running = running
      this.#closing = false
      const forget = () => {
        if (this.#running !== running) return
        this.#running = undefined
        if (this.#closing) return
        for (const listener of [...this.#onDied]) listener()
      }
      running.then(
        ({ started, browser }) => {
          browser.once('disconnected', forget)
          if (started.child.exitCode !== null) forget()
        },
        () => {
          if (this.#running === running) this.#running = undefined
        },
      )
    }
    return this.#running
  }

  async #start(app?: string): Promise<Running> {
    const starting = startBrowser(this.options, app)
    // Loaded while the browser starts.
    const driver = import('puppeteer-core')
    const started = await starting
    const { child, transport } = started
    const failed = new Promise<never>((_, reject) => {
      child.once('error', reject)
      child.once('exit', () => reject(new Error(`The browser ended at its start. ${started.lastWords()}`)))
    })
    const connected = async (): Promise<Running> => {
      const browser = await (await driver).connect({
        transport,
        defaultViewport: null,
        protocolTimeout: commandLimit,
      })
      return { started, browser, root: await browser.target().createCDPSession() }
    }
    try {
      return await withDeadline(
        Promise.race([connected(), failed]),
        startLimit,
        'The browser did not answer after its start.',
      )
    } catch (error) {
      kill(started)
      throw error
    }
  }
}

function kill({ child }: StartedBrowser): void {
  if (child.pid === undefined) return
  try {
    // With its helpers, which stand in its process group.
    if (process.platform === 'win32') child.kill()
    else process.kill(-child.pid, 'SIGKILL')
  } catch {
    // It has ended by itself.
  }
}

async function createHiddenTarget(root: CDPSession, contextId: string): Promise<string> {
  const create = () =>
    root.send('Target.createTarget', {
      url: 'about:blank',
      hidden: true,
      background: true,
      browserContextId: contextId,
    })
  try {
    return (await create()).targetId
  } catch {
    // The first one of a process without any window needs another page beside it for a moment.
    const seed = await root.send('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
      background: true,
      windowState: 'minimized',
      browserContextId: contextId,
    })
    const { targetId } = await create()
    await root.send('Target.closeTarget', { targetId: seed.targetId })
    return targetId
  }
}

function targetIdOf(target: unknown): string {
  return (target as { _targetId: string })._targetId
}
