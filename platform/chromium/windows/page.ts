import type { CDPSession, Protocol } from 'puppeteer-core'
import type { Navigation, RunOptions, Unsubscribe, WebPage, WebWindow } from '../../shell'
import { IsolatedWorlds, type WorldListener } from './isolated-worlds'
import { Listeners } from '../../listeners'
import { PageNavigation } from './navigation'
import { PageError, pageCrashed, pageGone, scriptError, unanswered } from './page-error'
import type { PageTarget, PageTargets } from './page-targets'
import type { HeldContext } from '../parts'
import { OpenRequests, sendingOnce } from './sending-once'
import { UnloadGuard } from './unload-guard'

export interface OpenedPage {
  target: PageTarget
  targets: PageTargets
  /** Keeps the page's session open as long as the page exists. */
  held?: HeldContext
}

interface PageParts {
  /** Resolves with the page when it is open. */
  opening: Promise<OpenedPage>
  /** Makes a window object for a page that this one opened. */
  adopt(popup: PageTarget, show: boolean): WebWindow
  /** How long the new page may take to answer; 15 seconds by default. */
  patienceMs?: number
  /**
   * Called when the page has crashed. It can be loaded again. Without it a hidden page closes, because nobody would do
   * that there.
   */
  crashed?(): void
}

interface ReadyPage extends OpenedPage {
  session: CDPSession
  navigation: PageNavigation
  worlds: IsolatedWorlds
  guard: UnloadGuard
  requests: OpenRequests
}

const LOAD_LIMIT_MS = 30_000
const RUN_LIMIT_MS = 60_000
/** Its status may tell of a block, which a busy computer must not miss. */
const ERROR_PAGE_LIMIT_MS = 10_000
const COMMAND_LIMIT_MS = 15_000

/** For pages without a window: nobody would see what they open. */
export const refuseWindows = 'window.open = () => null'

/** By default the browser keeps the response of every request of the page, up to hundreds of megabytes. */
const keepNoBodies = { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }

let lastId = 0

export class ChromiumPage implements WebPage {
  readonly id = ++lastId
  /** Resolves when the page can be used. It sends no request before. */
  readonly ready: Promise<ReadyPage>
  #present: ReadyPage | undefined
  #destroyed = false
  #lost = false
  #destroyedByUs = false
  #crashed = false
  #loads = 0
  #address = 'about:blank'
  #allow: ((url: string) => boolean) | undefined
  #decide: (url: string) => 'deny' | { show: boolean } = () => 'deny'
  #leave: () => boolean | Promise<boolean> = () => true
  readonly #openedAddresses: string[] = []
  readonly #onNavigation = new Listeners<[Navigation]>()
  readonly #onPopup = new Listeners<[WebWindow]>()
  readonly #onDestroyed = new Listeners()
  readonly #interrupts = new Set<(reason: Error) => void>()

  constructor(private readonly parts: PageParts) {
    this.ready = parts.opening.then((opened) => this.#prepare(opened))
    this.ready.catch(() => this.#end({ lost: true }))
  }

  load(url: string, { timeoutMs = LOAD_LIMIT_MS } = {}): Promise<void> {
    return this.loadUntil('finished', url, timeoutMs)
  }

  /** `parsed`: its scripts have run, but pictures and fonts may still be loading. */
  async loadUntil(stage: 'parsed' | 'finished', url: string, timeoutMs = LOAD_LIMIT_MS): Promise<void> {
    const { session, navigation, guard } = await this.ready
    // The browser never responds to commands for a closed page.
    if (this.#destroyed) throw pageGone()
    const wait = navigation.follow()
    let waiting = true
    this.#loads++
    const go = async () => {
      // Our own time limit has to come first, so that its error is the one that callers see.
      const navigate = () => session.send('Page.navigate', { url }, { timeout: timeoutMs + 1_000 })
      let answer = await navigate()
      // The page asked to stay, and the person is still being asked. If they leave, load again.
      const leaves = answer.errorText === 'net::ERR_ABORTED' && (await guard.asking)
      if (leaves && waiting) answer = await navigate()
      const { errorText, loaderId, isDownload } = answer
      if (errorText || isDownload) {
        // A refused or failed load may still show an error document. Wait for it, so that its status is reported
        // first.
        if (loaderId && errorText !== 'net::ERR_ABORTED') {
          await this.#limited(wait.until('committed', loaderId), ERROR_PAGE_LIMIT_MS, '').catch(() => {})
        }
        throw new PageError('PAGE_LOAD_FAILED', `The page could not be loaded: ${errorText || 'a download'}`)
      }
      // Without a loader id the address changed within the same document.
      if (loaderId) await wait.until(stage, loaderId)
    }
    try {
      await this.#limited(go(), timeoutMs, 'The page did not load in time.')
    } finally {
      waiting = false
      this.#loads--
      wait.stop()
    }
  }

  url(): string {
    return this.#present?.navigation.url ?? this.#address
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  /** It could not be opened, or the browser has died: nobody has closed it. */
  isLost(): boolean {
    return this.#lost
  }

  /** Not by the person, nor by its own script. */
  isDestroyedByUs(): boolean {
    return this.#destroyedByUs
  }

  destroy(): void {
    if (this.#destroyed) return
    this.#destroyedByUs = true
    this.parts.opening.then(
      ({ target, targets }) => targets.end(target),
      () => {},
    )
    this.#end()
  }

  async run<T>(script: string, options: RunOptions = {}): Promise<T> {
    const { session, held, requests } = await this.ready
    const run = () => this.#evaluate<T>(session, { expression: script }, options)
    if (!options.sendOnce || held === undefined) return run()
    this.#assertAlive()
    return sendingOnce(session, { connections: held.connections, requests }, run)
  }

  async runIsolated<T>(world: string, script: string, options: RunOptions = {}): Promise<T> {
    const { session, worlds } = await this.ready
    this.#assertAlive()
    const contextId = await this.#limited(
      worlds.enter(world),
      Math.min(options.timeoutMs ?? RUN_LIMIT_MS, COMMAND_LIMIT_MS),
      'The page did not answer in time.',
    )
    return this.#evaluate<T>(session, { expression: script, contextId }, options)
  }

  onIsolatedMessage(world: string, listener: WorldListener): Unsubscribe {
    let listens = true
    this.ready.then(({ worlds }) => (listens ? worlds.listen(world, listener) : undefined)).catch(() => {})
    return () => {
      listens = false
      this.#present?.worlds.unlisten(world, listener)
    }
  }

  onNavigation(listener: (navigation: Navigation) => void): Unsubscribe {
    return this.#onNavigation.add(listener)
  }

  beforeNavigation(allow: (url: string) => boolean): void {
    const first = this.#allow === undefined
    this.#allow = allow
    if (first && this.#present !== undefined) {
      this.#askBeforeNavigation(this.#present.session).catch(() => {})
    }
  }

  onWindowOpen(decide: (url: string) => 'deny' | { show: boolean }): void {
    this.#decide = decide
  }

  onPopup(listener: (window: WebWindow) => void): Unsubscribe {
    return this.#onPopup.add(listener)
  }

  onUnloadBlocked(leave: () => boolean | Promise<boolean>): void {
    this.#leave = leave
  }

  onDestroyed(listener: () => void): Unsubscribe {
    return this.#onDestroyed.add(listener)
  }

  async #prepare(opened: OpenedPage): Promise<ReadyPage> {
    const { target, targets, held } = opened
    const { session } = target
    if (this.#destroyed) {
      held?.release()
      targets.refuse(target)
      throw pageGone()
    }
    this.#onDestroyed.add(() => held?.release())
    target.onEnd(() => this.#end(targets))
    const navigation = new PageNavigation(session, target.id, (event) => this.#onNavigation.call(event))
    const worlds = new IsolatedWorlds(session, navigation)
    const guard = new UnloadGuard(session, {
      loading: () => this.#loads > 0,
      go: (url) => this.load(url),
      end: () => this.destroy(),
    })
    guard.leave = () => this.#leave()
    session.on('Page.windowOpen', ({ url }) => this.#openedAddresses.push(url))
    session.on('Inspector.targetCrashed', () => {
      this.#crashed = true
      this.#interrupt(pageCrashed())
      if (this.parts.crashed !== undefined) this.parts.crashed()
      else if (target.hidden) this.destroy()
    })
    session.on('Inspector.targetReloadedAfterCrash', () => {
      this.#crashed = false
    })
    targets.onPopup(target.id, (popup) => this.#meetPopup(popup, targets))
    const requests = new OpenRequests(session)
    this.#present = { ...opened, session, navigation, worlds, guard, requests }
    held?.watch(session)
    const { patienceMs = COMMAND_LIMIT_MS } = this.parts
    const patience = { timeout: patienceMs + 1_000 }
    const prepared: Promise<unknown>[] = [
      session.send('Page.enable', undefined, patience),
      session.send('Network.enable', keepNoBodies, patience),
    ]
    if (this.#allow !== undefined) prepared.push(this.#askBeforeNavigation(session, patience))
    if (target.hidden) prepared.push(...prepareHidden(session))
    target.begin()
    await this.#limited(Promise.all(prepared), patienceMs, 'The new page did not answer.')
    return this.#present
  }

  #meetPopup(popup: PageTarget, targets: PageTargets): void {
    const url = this.#openedAddresses.shift() ?? ''
    const decision = this.#destroyed ? 'deny' : this.#decideOn(url)
    if (decision === 'deny') {
      targets.refuse(popup)
      return
    }
    const window = this.parts.adopt(popup, decision.show)
    this.#onPopup.call(window)
  }

  #decideOn(url: string): 'deny' | { show: boolean } {
    try {
      return this.#decide(url)
    } catch {
      return 'deny'
    }
  }

  /** Holds each request for a new document until `allow` has decided. */
  async #askBeforeNavigation(session: CDPSession, patience?: { timeout: number }): Promise<void> {
    session.on('Fetch.requestPaused', ({ requestId, frameId, request, redirectedRequestId }) => {
      const ownPage = frameId !== this.#present?.navigation.mainFrame
      const asked = !ownPage && this.#loads === 0 && redirectedRequestId === undefined
      const refused = asked && this.#allow?.(request.url) === false
      const answer = refused
        ? session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        : session.send('Fetch.continueRequest', { requestId })
      answer.catch(() => {})
    })
    await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }, patience)
  }

  async #evaluate<T>(
    session: CDPSession,
    script: Pick<Protocol.Runtime.EvaluateRequest, 'expression' | 'contextId'>,
    { userGesture = false, timeoutMs = RUN_LIMIT_MS }: RunOptions,
  ): Promise<T> {
    this.#assertAlive()
    const request = { ...script, awaitPromise: true, returnByValue: true, userGesture }
    const running = session.send('Runtime.evaluate', request, { timeout: timeoutMs + 1_000 })
    try {
      const { result, exceptionDetails } = await this.#limited(
        running,
        timeoutMs,
        'The script did not end in time.',
      )
      if (exceptionDetails !== undefined) throw scriptError(exceptionDetails)
      const value: T = result.value
      return value
    } catch (error) {
      if (error instanceof PageError && error.code === 'PAGE_TIMEOUT') this.#freeStuckPage(session)
      throw error
    }
  }

  /** An endless loop in a script would keep all later scripts waiting. */
  #freeStuckPage(session: CDPSession): void {
    session
      .send('Runtime.evaluate', { expression: '0' }, { timeout: 500 })
      .catch(() => session.send('Runtime.terminateExecution'))
      .catch(() => {})
  }

  /** Rejects when the work takes too long, or the page crashes or closes. */
  async #limited<T>(work: Promise<T>, milliseconds: number, message: string): Promise<T> {
    let interrupt = (_reason: Error) => {}
    const interrupted = new Promise<never>((_, reject) => {
      interrupt = reject
    })
    const timer = setTimeout(() => interrupt(new PageError('PAGE_TIMEOUT', message)), milliseconds)
    this.#interrupts.add(interrupt)
    try {
      return await Promise.race([work, interrupted])
    } catch (error) {
      throw unanswered(error)
    } finally {
      clearTimeout(timer)
      this.#interrupts.delete(interrupt)
    }
  }

  #assertAlive(): void {
    if (this.#destroyed) throw pageGone()
    if (this.#crashed) throw pageCrashed()
  }

  #interrupt(reason: Error): void {
    for (const interrupt of this.#interrupts) interrupt(reason)
  }

  #end({ lost }: { lost: boolean } = { lost: false }): void {
    if (this.#destroyed) return
    this.#address = this.url()
    this.#destroyed = true
    this.#lost = lost
    this.#interrupt(pageGone())
    this.#onDestroyed.call()
  }
}

function prepareHidden(session: CDPSession): Promise<unknown>[] {
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    // Nobody can see the dialog, and the page would wait for ever.
    if (type === 'beforeunload') return
    session.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {})
  })
  return [
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: refuseWindows, runImmediately: true }),
  ]
}
