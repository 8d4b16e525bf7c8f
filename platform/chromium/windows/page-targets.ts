import type { CDPSession, Protocol } from 'puppeteer-core'
import type { Unsubscribe } from '../../shell'
import { withDeadline } from '../deadline'

/** A page of the browser with our connection to it. */
export interface PageTarget {
  id: string
  contextId: string
  session: CDPSession
  /** The browser connection, which moves the page's window. */
  root: CDPSession
  /** True for a page without a window. */
  hidden: boolean
  /** Starts a new page. Until then it sends no request. */
  begin(): void
  onEnd(listener: () => void): Unsubscribe
}

interface NewWindow {
  contextId: string
  width: number
  height: number
  minimized: boolean
}

/** A page that no code of ours has claimed by then is a tab that the person opened. */
const STRAY_AFTER_MS = 3_000
const ARRIVAL_LIMIT_MS = 10_000
/** Another process of the browser has to start for it. */
const APP_ARRIVAL_LIMIT_MS = 60_000
const STUCK_AFTER_MS = 3_000
/** A page that sends no request within this time is an empty window. */
const ASKS_WITHIN_MS = 1_000

/** Stops every new page of the browser before its first request, and hands it to the code that opened it. */
export class PageTargets {
  readonly #popups = new Map<string, (popup: PageTarget) => void>()
  readonly #arrived = new Map<string, PageTarget>()
  readonly #awaited = new Map<string, (target: PageTarget) => void>()
  readonly #awaitedApps = new Set<(target: PageTarget) => void>()
  readonly #ends = new Map<string, Set<() => void>>()

  /** The context of the browser's own profile, in which the application's page runs. */
  #ownContextId = ''
  #lost = false

  private constructor(private readonly root: CDPSession) {}

  static async watch(root: CDPSession): Promise<PageTargets> {
    const targets = new PageTargets(root)
    root.on('Target.attachedToTarget', (event) => targets.#meet(event))
    root.on('Target.detachedFromTarget', ({ sessionId }) => targets.#end(sessionId))
    // The browser responds in this order, so the context is known before the first page is reported.
    const contexts = root.send('Target.getBrowserContexts').then(({ defaultBrowserContextId = '' }) => {
      targets.#ownContextId = defaultBrowserContextId
      return undefined
    })
    const attached = root.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    })
    await Promise.all([contexts, attached])
    return targets
  }

  async openWindow({ contextId, width, height, minimized }: NewWindow): Promise<PageTarget> {
    const { targetId } = await this.root.send('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
      browserContextId: contextId,
      width,
      height,
      background: minimized,
      ...(minimized ? { windowState: 'minimized' as const } : {}),
    })
    return this.#claim(targetId)
  }

  /** Returns the window without tabs that `open` makes the browser show. */
  async openApp(open: () => Promise<void>): Promise<PageTarget> {
    const arrived = this.#takeArrivedApp()
    if (arrived !== undefined) return arrived
    let arrive: (target: PageTarget) => void = () => {}
    const awaited = new Promise<PageTarget>((resolve) => (arrive = resolve))
    this.#awaitedApps.add(arrive)
    try {
      await open()
      return await withDeadline(awaited, APP_ARRIVAL_LIMIT_MS, 'The application window did not open.')
    } finally {
      // Otherwise the next window would go to whoever has given up.
      this.#awaitedApps.delete(arrive)
    }
  }

  /** Opens a page without a window, in the application's own context by default. */
  async openHidden(contextId?: string): Promise<PageTarget> {
    const targetId = await this.createHidden(contextId)
    const { sessionId } = await this.root.send('Target.attachToTarget', { targetId, flatten: true })
    const session = this.#session(sessionId)
    return this.#target(session, { id: targetId, contextId: contextId ?? this.#ownContextId, hidden: true })
  }

  async createHidden(contextId?: string): Promise<string> {
    const page = { url: 'about:blank', browserContextId: contextId }
    const create = () => this.root.send('Target.createTarget', { ...page, hidden: true, background: true })
    try {
      return (await create()).targetId
    } catch {
      // A browser without any window refuses the first hidden page. It needs another page beside it for a moment.
      const windowState = 'minimized'
      const seed = await this.root.send('Target.createTarget', {
        ...page,
        newWindow: true,
        background: true,
        windowState,
      })
      const { targetId } = await create()
      this.end(await this.#claim(seed.targetId))
      return targetId
    }
  }

  /** Closes a page even if it objects. */
  end({ id, session }: PageTarget): void {
    const close = () => this.root.send('Target.closeTarget', { targetId: id })
    close().catch(() => {})
    // A page that is stuck in a script ignores the command.
    setTimeout(() => {
      if (session.detached) return
      session.send('Page.crash').catch(() => {})
      close().catch(() => {})
    }, STUCK_AFTER_MS).unref()
  }

  /** Closes a page that has not started, without letting it send a request. */
  refuse(target: PageTarget): void {
    const { session } = target
    const end = () => this.end(target)
    // The page must be started, because its opener waits for that. Closing it would release the requests that we hold
    // back, so they are failed first.
    session.on('Fetch.requestPaused', ({ requestId }) => {
      session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).then(end, end)
    })
    session.send('Fetch.enable', {}).catch(() => {})
    target.begin()
    setTimeout(end, ASKS_WITHIN_MS).unref()
  }

  /** Calls the listener with each page that this one opens. Without a listener they are closed. */
  onPopup(openerId: string, listener: (popup: PageTarget) => void): Unsubscribe {
    this.#popups.set(openerId, listener)
    return () => void this.#popups.delete(openerId)
  }

  /** Whether all pages ended because the browser died. */
  get lost(): boolean {
    return this.#lost
  }

  /** The browser is gone, and all pages with it. `lost`: nobody has closed it. */
  endAll({ lost }: { lost: boolean }): void {
    this.#lost = lost
    for (const sessionId of this.#ends.keys()) this.#end(sessionId)
  }

  #meet({ sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent): void {
    // Hidden pages are reported too, but the code that opened one has already attached to it.
    if (targetInfo.type !== 'page') return
    const { targetId: id, openerId, browserContextId: contextId = this.#ownContextId } = targetInfo
    const target = this.#target(this.#session(sessionId), { id, contextId, hidden: false })
    if (openerId !== undefined) {
      const tell = this.#popups.get(openerId)
      if (tell === undefined) this.refuse(target)
      else tell(target)
      return
    }
    const awaited = this.#awaited.get(id)
    const [awaitedApp] = contextId === this.#ownContextId ? this.#awaitedApps : []
    if (awaited !== undefined) awaited(target)
    else if (awaitedApp !== undefined) {
      this.#awaitedApps.delete(awaitedApp)
      awaitedApp(target)
    } else this.#keep(target, targetInfo.url)
  }

  /**
   * The browser reports a new page before it responds to the command that opened it. So the page is kept until it is
   * claimed.
   */
  #keep(target: PageTarget, url: string): void {
    this.#arrived.set(target.id, target)
    const timer = setTimeout(() => {
      if (!this.#arrived.delete(target.id)) return
      if (url.startsWith('devtools:')) target.begin()
      else this.refuse(target)
    }, STRAY_AFTER_MS)
    timer.unref()
  }

  async #claim(targetId: string): Promise<PageTarget> {
    const arrived = this.#arrived.get(targetId)
    if (arrived !== undefined) {
      this.#arrived.delete(targetId)
      return arrived
    }
    const awaited = new Promise<PageTarget>((resolve) => this.#awaited.set(targetId, resolve))
    try {
      return await withDeadline(awaited, ARRIVAL_LIMIT_MS, 'The new page did not answer.')
    } finally {
      this.#awaited.delete(targetId)
    }
  }

  #takeArrivedApp(): PageTarget | undefined {
    for (const [id, target] of this.#arrived) {
      if (target.contextId !== this.#ownContextId) continue
      this.#arrived.delete(id)
      return target
    }
    return undefined
  }

  #target(session: CDPSession, facts: Pick<PageTarget, 'id' | 'contextId' | 'hidden'>): PageTarget {
    const ends = new Set<() => void>()
    this.#ends.set(session.id(), ends)
    return {
      ...facts,
      session,
      root: this.root,
      begin: () => void session.send('Runtime.runIfWaitingForDebugger').catch(() => {}),
      onEnd: (listener) => {
        // The page may have closed before anyone listened.
        if (session.detached) queueMicrotask(listener)
        else ends.add(listener)
        return () => void ends.delete(listener)
      },
    }
  }

  #end(sessionId: string): void {
    const listeners = this.#ends.get(sessionId)
    this.#ends.delete(sessionId)
    for (const listener of listeners ?? []) listener()
  }

  #session(sessionId: string): CDPSession {
    const session = this.root.connection()?.session(sessionId)
    if (!session) throw new Error('The page ended before it was reached.')
    return session
  }
}
