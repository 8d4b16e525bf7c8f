import type { CDPSession } from 'puppeteer-core'
import type { Cookie, KeyStore, SessionCookies, SessionRequest, SessionResponse } from '../../shell'
import { endContext } from '../browser/context-end'
import { areMoves, CookieJar } from './cookie-jar'
import { fromCookie, matchesFilter, toCookie } from './cookie-record'
import { readCookies, restoreCookies } from './cookie-store'
import type { BrowserProcess, Connections, HeldContext, SessionContext } from '../parts'
import { SessionFetcher } from './session-fetch'
import { partitionFolder, SessionFile } from './session-file'
import { KeptStorage } from './session-storage'
import { connectionsOf } from './connections'
import { oneAtATime, unlessAborted } from './session-wait'

const POLL_MS = 2_000
/** Some pages move the expiry of a cookie every few seconds. That is saved so often. */
const MOVED_SAVE_MS = 600_000

interface SessionParts {
  dataFolder: string
  browser: BrowserProcess
  keyStore: KeyStore
  /** How long an unused context stays open; ten minutes by default. */
  idleMs?: number
}

interface OpenContext {
  root: CDPSession
  contextId: string
  connections: Connections
  /** Local storage is restored when the first page is opened. */
  filling?: Promise<void>
}

/**
 * A persistent session. The browser only knows contexts in memory, so this opens one when it is needed and keeps its
 * cookies itself: they are compared and saved after each change. However the context ends (unused for long, a crash
 * of the browser, the end of the application), the next one has the same cookies.
 */
export class ChromiumSession implements SessionContext {
  readonly storagePath: string
  readonly cookies: SessionCookies = {
    list: (filter = {}) => this.#listCookies(filter),
    set: (cookie) => {
      const setting = this.#setCookie(cookie).finally(() => this.#setting.delete(setting))
      this.#setting.add(setting)
      return setting
    },
    onChanged: (listener) => this.#jar.onChanged(listener),
    flush: () => {
      this.#unsaved ||= this.#moved
      return this.#flush()
    },
  }

  readonly #jar = new CookieJar()
  /** Cookies that are just being set. */
  readonly #setting = new Set<Promise<void>>()
  readonly #storage = new KeptStorage(() => {
    this.#unsaved = true
  })
  readonly #file: SessionFile
  readonly #fetcher: SessionFetcher
  #loading: Promise<void> | undefined
  #clearings = 0
  /**
   * The current context, also while it is being opened. Code that awaits something compares it afterwards: if it has
   * changed, the old context is gone.
   */
  #context: Promise<OpenContext> | undefined
  /** Aborted when the current context ends, because the browser never responds to commands about an ended context. */
  #contextEnd = new AbortController()
  #unsaved = false
  /** Only expiry dates have moved. */
  #moved = false
  #savedAt = 0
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
      // The login cookies matter more: if the storage cannot be restored, the page starts without it.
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
    // Queued at once, so that it removes what is being written now, but not what a new login writes afterwards.
    const removed = this.#file.remove().catch((error: unknown) => {
      // If the file cannot be removed, the next save must at least overwrite it.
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
      // Also restores cookies that a crash of the network process has deleted.
      await this.#check()
      await prepare?.(context)
      if (this.#context !== opening) throw new Error('The session ended while it was opened')
      const { contextId } = context
      return {
        contextId,
        release,
        watch: (page) => this.#watch(page, opening),
        connections: context.connections,
      }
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
    return { root, contextId, connections: connectionsOf(this.parts.browser, contextId) }
  }

  /** Reads the saved file once per run. */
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
    this.#unsaved ||= this.#moved
    this.#save().catch(() => {})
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
    // We need only the headers. Without these limits the browser keeps a copy of every response body.
    page.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }).catch(() => {})
    // The browser reports no cookies that scripts set.
    this.#pollTimer ??= setInterval(() => this.#poll(), POLL_MS).unref()
  }

  #poll(): void {
    for (const page of this.#pages) if (page.detached) this.#pages.delete(page)
    this.#look()
    if (this.#pages.size > 0) return
    clearInterval(this.#pollTimer)
    this.#pollTimer = undefined
  }

  /** Compares and saves in the background. After a failure the next call tries again, and `flush` reports it. */
  #look(): void {
    this.#flush().catch(() => {})
  }

  /** Reads the cookies that the browser holds now. */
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
      if (changes.length > 0 && !areMoves(changes)) this.#unsaved = true
      else if (changes.length > 0) this.#moved = true
      this.#jar.tell(changes)
    } catch (error) {
      // The context ended meanwhile. The cookies of the last reading stay valid.
      if (!signal.aborted) throw error
    }
  })

  readonly #save = oneAtATime(async () => {
    if (this.#moved && performance.now() - this.#savedAt > MOVED_SAVE_MS) this.#unsaved = true
    if (!this.#unsaved) return
    this.#unsaved = false
    this.#moved = false
    this.#savedAt = performance.now()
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
    // Listeners give some new cookies a longer life. Saved before that, they would be missing after a crash.
    while (this.#setting.size > 0) await Promise.allSettled(this.#setting)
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

async function dispose({ root, contextId }: OpenContext): Promise<void> {
  try {
    await endContext(root, contextId)
  } catch {
    // The browser died, and the context with it.
  }
}
