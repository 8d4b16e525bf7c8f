import type { SessionRequest, SessionResponse } from '../../shell'
import type { BrowserProcess, HeldContext } from '../parts'
import { OriginPage, type PageAnswer } from './session-page'
import { unlessAborted } from './session-wait'

const TIMEOUT_MS = 30_000
/** A busy computer may need long until the session and its page are open. That says nothing about the other side. */
const OPENING_MS = 60_000
/** A page takes 15 MB of memory, so it is kept only as long as the next step of the same work may need it. */
const IDLE_PAGE_MS = 5_000
const MOST_PAGES = 6

interface Parts {
  browser: BrowserProcess
  /** Keeps the session's context open for one request. */
  hold(): Promise<HeldContext>
}

interface Sending {
  url: string
  origin: string
  request: SessionRequest
  /** From here on its time limit runs. */
  leaving: () => void
  signal: AbortSignal
}

/**
 * Sends the requests of a session. Each runs in a blank page on the origin of its address, which the next request
 * reuses.
 */
export class SessionFetcher {
  readonly #idle = new Map<OriginPage, NodeJS.Timeout>()
  readonly #running = new Set<AbortController>()
  #busyPages = 0
  #waiting: (() => void)[] = []

  constructor(private readonly parts: Parts) {}

  async fetch(url: string, request: SessionRequest = {}): Promise<SessionResponse> {
    const { origin, protocol } = new URL(url)
    if (protocol !== 'https:' && protocol !== 'http:') throw new Error(`Not a web address: ${protocol}`)
    const { signal, timeoutMs = TIMEOUT_MS } = request
    const end = new AbortController()
    const cancel = () => end.abort(signal?.reason)
    const late = (limitMs: number) => {
      const message = `No answer within ${limitMs} ms`
      return setTimeout(() => end.abort(new DOMException(message, 'TimeoutError')), limitMs)
    }
    let timer = late(OPENING_MS)
    const leaving = () => {
      clearTimeout(timer)
      timer = late(timeoutMs)
    }
    signal?.addEventListener('abort', cancel)
    if (signal?.aborted) cancel()
    this.#running.add(end)
    try {
      return toResponse(await this.#send({ url, origin, request, leaving, signal: end.signal }))
    } finally {
      this.#running.delete(end)
      signal?.removeEventListener('abort', cancel)
      clearTimeout(timer)
    }
  }

  /** Aborts all requests and closes all pages, because their context is gone. */
  drop(reason: string): void {
    for (const end of this.#running) end.abort(new Error(reason))
    for (const page of this.#idle.keys()) this.#close(page)
  }

  async #send(sending: Sending): Promise<PageAnswer> {
    const { signal } = sending
    while (this.#busyPages >= MOST_PAGES) {
      await unlessAborted(new Promise<void>((resolve) => this.#waiting.push(resolve)), signal)
    }
    signal.throwIfAborted()
    this.#busyPages++
    // Counted until the page has closed, not until the caller gives up: otherwise aborted calls could open more pages
    // than allowed.
    const work = this.#inPage(sending).finally(() => {
      this.#busyPages--
      for (const wake of this.#waiting.splice(0)) wake()
    })
    return unlessAborted(work, signal)
  }

  async #inPage({ url, origin, request, leaving, signal }: Sending): Promise<PageAnswer> {
    const { method = 'GET', headers = {}, body } = request
    const held = await this.parts.hold()
    let page: OriginPage | undefined
    const close = () => page?.close()
    try {
      page = this.#takeIdle(origin) ?? (await OriginPage.open(this.parts.browser, held.contextId, origin))
      signal.throwIfAborted()
      signal.addEventListener('abort', close)
      leaving()
      const answer = await page.send({ url, method, headers, body })
      signal.throwIfAborted()
      this.#rest(page)
      return answer
    } catch (error) {
      close()
      throw error
    } finally {
      signal.removeEventListener('abort', close)
      held.release()
    }
  }

  #takeIdle(origin: string): OriginPage | undefined {
    const page = [...this.#idle.keys()].find((idle) => idle.origin === origin && !idle.isClosed())
    if (page !== undefined) {
      clearTimeout(this.#idle.get(page))
      this.#idle.delete(page)
    }
    return page
  }

  #rest(page: OriginPage): void {
    this.#idle.set(page, setTimeout(() => this.#close(page), IDLE_PAGE_MS).unref())
  }

  #close(page: OriginPage): void {
    clearTimeout(this.#idle.get(page))
    this.#idle.delete(page)
    page.close()
  }
}

function toResponse({ status, url, headers, body, redirectedTo }: PageAnswer): SessionResponse {
  const text = () => new TextDecoder().decode(body)
  return {
    status,
    url,
    headers: Object.fromEntries(headers),
    redirectedTo,
    text,
    json: () => JSON.parse(text()),
    bytes: () => body,
  }
}
