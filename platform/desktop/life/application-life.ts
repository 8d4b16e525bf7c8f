import { hostname } from 'node:os'
import { Listeners } from '../../listeners'
import type { QuitEvent, RuntimeInfo, ShellApp, Unsubscribe } from '../../shell'
import { InstanceLock } from './instance-lock'

/** A browser that hangs must not keep the application from ending. */
const BROWSER_END_MS = 10_000
const END_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP', 'SIGBREAK'] as const

export interface LifeOptions {
  dataFolder: string
  version: string
  packaged: boolean
  /** Empty until the version is known. */
  browserVersion(): string
  /** Saves all sessions, closes all windows and ends the browser. */
  endBrowser(): Promise<void>
  /** Ends the process. */
  exit(): void
}

/** The start and the end of the application. Once it owns its data folder, it runs until it is told to quit. */
export class ApplicationLife implements ShellApp {
  readonly ready = Promise.resolve()
  readonly info: RuntimeInfo
  readonly #lock: InstanceLock
  readonly #beforeQuit = new Listeners<[QuitEvent]>()
  readonly #quitCancelled = new Listeners()
  readonly #willQuit = new Listeners()
  readonly #giveWay = new Listeners()
  readonly #windowsClosed = new Listeners()
  readonly #removeSignals: () => void
  #state: 'running' | 'asking' | 'ending' = 'running'
  #askAgain = false

  constructor(private readonly options: LifeOptions) {
    this.#lock = new InstanceLock(options.dataFolder)
    this.info = runtimeInfo(options)
    const quit = () => this.quit()
    for (const signal of END_SIGNALS) process.on(signal, quit)
    this.#removeSignals = () => {
      for (const signal of END_SIGNALS) process.off(signal, quit)
    }
  }

  lockInstance(onLaterLaunch: () => void): Promise<boolean> {
    return this.#lock.take(onLaterLaunch)
  }

  /** The Dock shows the browser's icon here, so clicks go to the browser and never reach us. */
  onActivate(): Unsubscribe {
    return () => {}
  }

  onAllWindowsClosed(listener: () => void): Unsubscribe {
    return this.#windowsClosed.add(listener)
  }

  onBeforeQuit(listener: (event: QuitEvent) => void, options?: { first: boolean }): Unsubscribe {
    return this.#beforeQuit.add(listener, options?.first)
  }

  onQuitCancelled(listener: () => void): Unsubscribe {
    return this.#quitCancelled.add(listener)
  }

  onWillQuit(listener: () => void): Unsubscribe {
    return this.#willQuit.add(listener)
  }

  onGiveWay(listener: () => void): Unsubscribe {
    return this.#giveWay.add(listener)
  }

  giveWay(): void {
    this.#giveWay.call()
    this.quit()
  }

  /** Called each time the last window has closed. */
  allWindowsClosed(): void {
    if (this.#state !== 'ending') this.#windowsClosed.call()
  }

  quit(): void {
    if (this.#state === 'ending') return
    if (this.#state === 'asking') {
      // A listener cancelled this request and already asks again. That request starts after this one has reached all
      // listeners.
      this.#askAgain = true
      return
    }
    this.#state = 'asking'
    this.#askAgain = false
    let cancelled = false
    const waitingFor: Promise<unknown>[] = []
    this.#beforeQuit.call({
      cancel: () => {
        cancelled = true
      },
      waitFor: (work) => void waitingFor.push(work),
      get cancelled() {
        return cancelled || waitingFor.length > 0
      },
    })
    this.#lock.ending(!cancelled)
    if (cancelled) {
      this.#state = 'running'
      this.#quitCancelled.call()
      if (this.#askAgain) setImmediate(() => this.quit())
    } else if (waitingFor.length > 0) {
      void this.#quitAfter(waitingFor)
    } else {
      this.#state = 'ending'
      void this.#end()
    }
  }

  /** Gives up the data folder and the signal handlers without ending the process. */
  release(): void {
    this.#removeSignals()
    this.#lock.release()
  }

  async #quitAfter(work: Promise<unknown>[]) {
    await Promise.allSettled(work)
    this.#state = 'running'
    this.quit()
  }

  async #end() {
    // Before the browser ends: work that uses its pages has to stop first.
    this.#willQuit.call()
    let timer: NodeJS.Timeout | undefined
    const deadline = new Promise<void>((resolve) => {
      timer = setTimeout(resolve, BROWSER_END_MS)
    })
    try {
      await Promise.race([this.options.endBrowser(), deadline])
    } catch (error) {
      console.error('The browser did not end cleanly.', error)
    } finally {
      clearTimeout(timer)
    }
    this.options.exit()
  }
}

function runtimeInfo(options: LifeOptions): RuntimeInfo {
  return {
    packaged: options.packaged,
    version: options.version,
    computerName: hostname(),
    arguments: process.argv.slice(2),
    platform: process.platform,
    arch: process.arch,
    // Reading it loads the language data of the whole process, and only few need it.
    get locale() {
      return Intl.DateTimeFormat().resolvedOptions().locale
    },
    uptime: () => process.uptime() * 1000,
    versions: {
      shell: options.version,
      script: process.versions.node,
      get browser() {
        return options.browserVersion()
      },
    },
  }
}
