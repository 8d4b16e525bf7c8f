import { ChromiumProcess } from './browser/browser-process'
import { addressBarFeatures } from './browser/browser-start'
import type { StandInHosts } from './parts'

/** Starts a spare process with each new page. Tests would hardly ever use it. */
const spare = 'SpareRendererForSitePerProcess'

/** What test browsers do without, because it costs more than the tests themselves. */
export const featuresOffInTests = [...addressBarFeatures, spare]

/** Measurements use the same browsers, but as the application starts them. */
export const inTests = process.env.VITEST !== undefined

/** No page of a test lives long enough to be worth more threads for its scripts. */
const oneThread = '--js-flags=--single-threaded'

/**
 * The pages of a session share a process: to start one costs more than most tests. Not for tests of the browser itself,
 * because a page that leads to another site changes its process in the application.
 */
const sharedProcesses = ['--renderer-process-limit=1', '--disable-site-isolation-trials']

export const switchesInTests = inTests ? [oneThread, ...sharedProcesses] : []

/** Fails the whole run of tests or measurements. */
export function reportDeath(how: string) {
  // Not in this turn, where an error of a listener is only logged.
  setImmediate(() => {
    throw new Error(`The browser died by itself (${how}).`)
  })
}

/** A browser that must not die unless it is asked to. */
export class TestProcess extends ChromiumProcess {
  #isCrashing = false

  constructor(...options: ConstructorParameters<typeof ChromiumProcess>) {
    super(...options)
    this.onDied((how) => {
      if (!this.#isCrashing) reportDeath(how)
    })
  }

  /** Resolves with the signal that has ended it. */
  async crash(): Promise<string> {
    const root = await this.root()
    this.#isCrashing = true
    const died = new Promise<string>((resolve) => {
      const stop = this.onDied((how) => {
        stop()
        this.#isCrashing = false
        resolve(how)
      })
    })
    root.send('Browser.crash').catch(() => {})
    return died
  }
}

/** A real browser for tests. It starts when it is first needed, also after it was closed. */
export const testProcess = (folder: string, standIns?: StandInHosts, switches?: readonly string[]) =>
  new TestProcess({ folder, windowClass: 'browser-test', standIns, featuresOff: [spare], switches })
