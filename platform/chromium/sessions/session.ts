import type { CDPSession } from 'puppeteer-core'
import type { Cookie, KeyStore, SessionCookies, SessionRequest, SessionResponse } from '../../shell'
import { CookieJar } from './cookie-jar'
import { fromCookie, matchesFilter, toCookie } from './cookie-record'
import { readCookies, restoreCookies } from './cookie-store'
import type { BrowserProcess, HeldContext, SessionContext } from '../parts'
import { SessionFetcher } from './session-fetch'
import { partitionFolder, SessionFile } from './session-file'
import { KeptStorage } from './session-storage'
import { oneAtATime, unlessAborted } from './session-wait'

const POLL_MS = 2_000

export interface SessionParts {
  dataFolder: string
  browser: BrowserProcess
  keyStore: KeyStore
  /** How long a context stays that nobody uses; ten minutes unless given. */
  idleMs?: number
}

interface OpenContext {
  root: CDPSession
  contextId: string
  /** Local storage being put back, from the first page on. */
  filling?: Promise<void>
}

/**
 * A persistent session: a browser context in memory, opened when it is needed, whose cookies are kept here. They are
 * compared and saved after each change, so whatever ends the context (a long rest, a browser that died, the end of the
 * application), the next one begins where it stood.
 */
export class ChromiumSession implements SessionContext {
  readonly storagePath: string
  readonly cookies: SessionCookies = {
    list: (filter = {}) => this.#listCookies(filter),
    set: (cookie) => this.#setCookie(cookie),
    onChanged: (listener) => this.#jar.onChanged(listener),
    flush: () => this.#flush(),
  }

  readonly #jar = new CookieJar()
  readonly #storage = new KeptStorage(() => {
    this.#unsaved = true
  })
  readonly #file: SessionFile
  readonly #fetcher: SessionFetcher
  #loading: Promise<void> | undefined
  #clearings = 0
  /** The present context, also while it opens. Another one, or none, means that all before it is over. */
  #context: Promise<OpenContext> | undefined
  /** Given when the present context ends: commands about it are never answered then. */
  #contextEnd = new AbortController()
  #unsaved = false
  #holders = 0
  #restTimer: NodeJS.Timeout | undefined
  readonly #pages = new Set<CDPSession>()
  #pollTimer: NodeJS.Timeout | undefined

  constructor(
    readonly partition: string,
    private readonly parts: SessionParts,
  ) {
    this.storagePath = partitionFolder(parts.dataFolder, partition)
    this.#file = new SessionFile(this.storagePath, parts.keyStore)
    this.#fetcher = new SessionFetcher({
      browser: parts.browser,
      hold: () => this.#hold(),
    })
    parts.browser.onDied(() => this.#forgetContext('The browser ended'))
  }

  fetch(url: string, request?: SessionRequest): Promise<SessionResponse> {
    return this.#fetcher.fetch(url, request)
  }

  keepLocalStorage(origins: readonly string[]): void {
    this.#storage.keep(origins)
  }

  hold(): Promise<HeldContext> {
    return this.#hold(async (context) => {
      // A login counts more than a storage that cannot be put back, so a failure leaves it empty.
      context.filling ??= this.#storage.fill(this.parts.browser, context.contextId).catch(() => {})
      await context.filling
    })
  }

  async clear(): Promise<void> {
    const context = this.#context
    this.#forgetContext('The session was cleared')
    this.#clearings++
    this.#loading = Promise.resolve()
    this.#storage.clear()
    this.#unsaved = false
    // Asked for at once: what is being written ends before it, and what a new login writes comes after it.
    const removed = this.#file.remove().catch((error: unknown) => {
      // What cannot be removed is at least written over by the next save.
      this.#unsaved = true
      throw error
    })
    const changes = this.#jar.update([])
    await Promise.all([removed, context?.then(dispose, () => {})])
    this.#jar.tell(changes)
  }

  async #hold(prepare?: (context: OpenContext) => Promise<void>): Promise<HeldContext> {
    this.#holders++
    clearTimeout(this.#restTimer)
    let holds = true
    const release = () => {
      if (!holds) return
      holds = false
      this.#holders--
      this.#look()
      if (this.#holders === 0) this.#restLater()
    }
    try {
      const opening = this.#open()
      const context = await opening
      // Also gives back what a crash took from it.
      await this.#check()
      await prepare?.(context)
      if (this.#context !== opening) throw new Error('The session ended while it was opened')
      return { contextId: context.contextId, release, watch: (page) => this.#watch(page, opening) }
    } catch (error) {
      release()
      throw error
    }
  }

  #open(): Promise<OpenContext> {
    if (this.#context === undefined) {
      const opening = this.#create()
      this.#context = opening
      opening.catch(() => {
        if (this.#context === opening) this.#context = undefined
      })
    }
    return this.#context
  }

  async #create(): Promise<OpenContext> {
    const [root] = await Promise.all([this.parts.browser.root(), this.#load()])
    const { browserContextId: contextId } = await root.send('Target.createBrowserContext')
    await restoreCookies(root, contextId, this.#jar.present())
    return { root, contextId }
  }

  /** Reads once a run what the last one saved. */
  #load(): Promise<void> {
    this.#loading ??= this.#read()
    return this.#loading
  }

  async #read(): Promise<void> {
    const clearings = this.#clearings
    try {
      const saved = await this.#file.read()
      if (this.#clearings !== clearings || saved === undefined) return
      this.#jar.restore(saved.cookies)
      this.#storage.restore(saved.storage)
    } catch (error) {
      if (this.#clearings === clearings) this.#loading = undefined
      throw error
    }
  }

  #forgetContext(reason: string): void {
    this.#context = undefined
    this.#contextEnd.abort(new Error(reason))
    this.#contextEnd = new AbortController()
    this.#pages.clear()
    this.#fetcher.drop(reason)
  }

  #restLater(): void {
    clearTimeout(this.#restTimer)
    this.#restTimer = setTimeout(
      () => void this.#rest().catch(() => {}),
      this.parts.idleMs ?? 600_000,
    ).unref()
  }

  async #rest(): Promise<void> {
    const context = this.#context
    await this.#check()
    if (this.#holders > 0 || this.#context !== context) return
    this.#forgetContext('The session rests')
    await context?.then(dispose)
  }

  #watch(page: CDPSession, context: Promise<OpenContext>): void {
    if (this.#context !== context) return
    this.#pages.add(page)
    this.#storage.watch(page, () => this.#context === context)
    page.on('Network.responseReceivedExtraInfo', ({ headers }) => {
      if (Object.keys(headers).some((name) => name.toLowerCase() === 'set-cookie')) this.#look()
    })
    // Only the headers are wanted: without limits it keeps a copy of each answer's body.
    page.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }).catch(() => {})
    // Scripts set cookies without a word to anyone.
    this.#pollTimer ??= setInterval(() => this.#poll(), POLL_MS).unref()
  }

  #poll(): void {
    for (const page of this.#pages) if (page.detached) this.#pages.delete(page)
    this.#look()
    if (this.#pages.size > 0) return
    clearInterval(this.#pollTimer)
    this.#pollTimer = undefined
  }

  /** Compares in the background. What fails now is seen by the next look, or told by `flush`. */
  #look(): void {
    this.#check()
      .then(() => this.#save())
      .catch(() => {})
  }

  /** Takes in what the browser holds now. */
  readonly #check = oneAtATime(async () => {
    const opened = this.#context
    if (opened === undefined) return
    const { signal } = this.#contextEnd
    try {
      const { root, contextId } = await opened
      const cookies = await unlessAborted(readCookies(root, contextId), signal)
      signal.throwIfAborted()
      if (cookies === undefined) {
        await unlessAborted(restoreCookies(root, contextId, this.#jar.present()), signal)
        return
      }
      const changes = this.#jar.update(cookies)
      if (changes.length > 0) this.#unsaved = true
      this.#jar.tell(changes)
    } catch (error) {
      // What was seen last is what the session holds now.
      if (!signal.aborted) throw error
    }
  })

  readonly #save = oneAtATime(async () => {
    if (!this.#unsaved) return
    this.#unsaved = false
    try {
      await this.#file.write(() => ({
        cookies: this.#jar.present().filter(({ expires }) => expires !== undefined),
        storage: this.#storage.saved(),
      }))
    } catch (error) {
      this.#unsaved = true
      throw error
    }
  })

  async #flush(): Promise<void> {
    await this.#check()
    await this.#save()
  }

  async #listCookies(filter: { url?: string; name?: string; domain?: string }): Promise<Cookie[]> {
    const held = await this.#hold()
    held.release()
    const cookies = this.#jar.present().map(toCookie)
    return cookies.filter((cookie) => matchesFilter(cookie, filter))
  }

  async #setCookie(cookie: Cookie): Promise<void> {
    const held = await this.#hold()
    try {
      const { signal } = this.#contextEnd
      const root = await this.parts.browser.root()
      const given = { browserContextId: held.contextId, cookies: [fromCookie(cookie)] }
      await unlessAborted(root.send('Storage.setCookies', given), signal)
      await this.#check()
    } finally {
      held.release()
    }
  }
}

/** Its windows end with the context; hidden pages would live on, with all its cookies, and are closed one by one. */
async function dispose({ root, contextId }: OpenContext): Promise<void> {
  try {
    await root.send('Target.disposeBrowserContext', { browserContextId: contextId })
    const { targetInfos } = await root.send('Target.getTargets')
    const left = targetInfos.filter(({ browserContextId }) => browserContextId === contextId)
    await Promise.allSettled(left.map(({ targetId }) => root.send('Target.closeTarget', { targetId })))
  } catch {
    // The browser died, and the context with it.
  }
}
