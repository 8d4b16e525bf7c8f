import { setTimeout as pause } from 'node:timers/promises'
import type { CDPSession, Connection } from 'puppeteer-core'
import type { FailedBrowser } from '../../failed-browser'
import { withDeadline } from '../deadline'
import { PageTargets } from '../windows/page-targets'
import { BrowserError, failedBrowser, isForbidden, lacksAccess, OLDEST } from './browser-faults'
import { type StartedBrowser, type StartOptions, startBrowser } from './browser-start'
import { mainNumber, versionOf } from './browser-version'
import { connect } from './driver.mjs'
import { type InstalledBrowser, InstalledBrowsers } from './installed-browsers'
import { setAside } from './profile-folder'

export interface LauncherOptions extends Omit<StartOptions, 'program' | 'version' | 'userAgent'> {
  /** Returns the user agent of all pages. */
  userAgent: (version: string) => string | undefined
  /** Called when a program of this version runs. It may take long to answer. */
  begun: (version: string) => void
}

export interface LaunchedBrowser {
  started: StartedBrowser
  connection: Connection
  root: CDPSession
  targets: PageTargets
}

/** When the computer has just started, everything else on it starts as well. */
const START_LIMIT_MS = 180_000
/** For one that has never served, while there are others. */
const TRIAL_LIMIT_MS = 45_000
const COMMAND_LIMIT_MS = 30_000
/**
 * Chrome and Edge on Windows finish a waiting update at their next start: that process puts the new program in its place,
 * starts it without our pipes, and ends well. The new one ends a moment later, and only then there is room for ours.
 */
const PAUSES_MS = process.platform === 'win32' ? [1_000, 2_000, 5_000, 10_000, 20_000] : [0]

class EndedWell extends BrowserError {}

/** Starts the first of the installed browsers that serves, and connects to it. */
export class BrowserLauncher {
  /** Those that were tried, when none of them served. */
  failed: readonly FailedBrowser[] = []
  readonly #installed: InstalledBrowsers

  constructor(private readonly options: LauncherOptions) {
    this.#installed = new InstalledBrowsers(options.folder)
  }

  async launch(app?: string): Promise<LaunchedBrowser> {
    const browsers = this.#installed.list()
    const failed: FailedBrowser[] = []
    let first: unknown
    for (const [position, browser] of browsers.entries()) {
      const version = await versionOf(browser.program, browser.folder)
      const isOnlyHope = browser.hasServed || position === browsers.length - 1
      try {
        const launched = await this.#try(browser, version, isOnlyHope ? START_LIMIT_MS : TRIAL_LIMIT_MS, app)
        this.#installed.serves(browser)
        this.failed = []
        return launched
      } catch (error) {
        first ??= error
        failed.push(failedBrowser(browser.program, version, error))
      }
    }
    this.failed = failed
    if (first !== undefined) throw first
    const missing = new Error('No Chromium, Chrome or Edge was found on this computer.')
    throw Object.assign(missing, { code: 'NO_BROWSER' })
  }

  async #try(browser: InstalledBrowser, version: string, limitMs: number, app?: string) {
    if (version !== '' && mainNumber(version) < OLDEST)
      throw new BrowserError('old', `${version} is too old.`)
    const start = () => this.#startPatiently(browser, version, limitMs, app)
    try {
      return await start()
    } catch (error) {
      const settle = error instanceof BrowserError && error.fault === 'ended' && setAside(browser.folder)
      if (!settle) throw error
      try {
        const launched = await start()
        settle(true)
        return launched
      } catch {
        settle(false)
        throw error
      }
    }
  }

  async #startPatiently(...start: Parameters<BrowserLauncher['startOnce']>): Promise<LaunchedBrowser> {
    for (const milliseconds of PAUSES_MS) {
      try {
        return await this.startOnce(...start)
      } catch (error) {
        if (!(error instanceof EndedWell)) throw error
        await pause(milliseconds)
      }
    }
    return this.startOnce(...start)
  }

  private async startOnce(
    { program, folder }: InstalledBrowser,
    version: string,
    limitMs: number,
    app?: string,
  ): Promise<LaunchedBrowser> {
    const userAgent = version === '' ? undefined : this.options.userAgent(version)
    const started = await startBrowser({ ...this.options, program, folder, version, userAgent }, app)
    this.options.begun(version)
    const { child, transport } = started
    const lastWords = () => started.lastWords()
    const failed = new Promise<never>((_, reject) => {
      child.once('error', reject)
      child.once('exit', () =>
        reject(new BrowserError('ended', `The browser ended at its start. ${lastWords()}`)),
      )
      child.stderr?.on('data', () => {
        if (isForbidden(lastWords())) reject(new BrowserError('forbidden', lastWords()))
      })
    })
    const connected = async () => {
      const connection = await connect(transport, COMMAND_LIMIT_MS)
      const patience = { timeout: limitMs }
      const { sessionId } = await connection.send('Target.attachToBrowserTarget', undefined, patience)
      const root = connection.session(sessionId)
      if (root === null) throw new Error('The browser gave no connection.')
      return { started, connection, root, targets: await PageTargets.watch(root) }
    }
    const silent = `The browser did not answer after its start. ${lastWords()}`
    try {
      return await withDeadline(Promise.race([connected(), failed]), limitMs, silent)
    } catch (error) {
      // Its pipe may close a moment before it ends.
      const how = await endOf(started, 1_000).catch(() => '')
      kill(started)
      if (error instanceof BrowserError && error.fault === 'forbidden') throw error
      if (how === 'code 0') throw new EndedWell('ended', 'The browser ended at its start.', error)
      const fault = lacksAccess(lastWords()) ? 'no-access' : how === '' ? 'silent' : 'ended'
      throw new BrowserError(fault, error instanceof Error ? error.message : silent, error)
    }
  }
}

/** Resolves with the exit code or the signal, such as SIGTRAP after a crash. */
export function endOf({ child }: StartedBrowser, milliseconds: number): Promise<string> {
  const told = () => child.signalCode ?? `code ${child.exitCode}`
  const ended = new Promise<string>((resolve) => {
    if (child.exitCode !== null || child.signalCode !== null) resolve(told())
    else child.once('exit', () => resolve(told()))
  })
  return withDeadline(ended, milliseconds, 'The browser did not end in time.')
}

export function kill({ child }: StartedBrowser): void {
  if (child.pid === undefined) return
  try {
    // The browser's helper processes are in its process group.
    if (process.platform === 'win32') child.kill()
    else process.kill(-child.pid, 'SIGKILL')
  } catch {
    // It has already ended.
  }
}
