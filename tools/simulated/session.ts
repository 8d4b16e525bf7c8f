import { type Clock, DeadlineError, withDeadline } from '../../main/base/clock'
import { codeOf } from '../../main/base/errors'
import { Emitter } from '../../main/base/events'
import type { BrowserSession, Cookie, SessionRequest, SessionResponse } from '../../platform/shell'
import { SimulatedCookies } from './cookies'
import { ConnectionError, type Network, type Sent } from './network'
import { follow, type Received } from './redirects'

const LIMIT_MS = 30_000

interface SessionDeps {
  clock: Clock
  network: Pick<Network, 'send'>
  userAgent: () => string
}

interface ExchangeOptions {
  withCookies?: boolean
  /** Never repeats the request. */
  once?: boolean
}

/** A browser session that reaches the stand-ins by function calls. */
export class SimulatedSession implements BrowserSession {
  readonly storagePath = ''
  readonly cookies: SimulatedCookies
  /** Hosts to which a connection is open. */
  readonly #connected = new Set<string>()
  readonly #pagesClosed = new Emitter()
  readonly onPagesClosed = this.#pagesClosed.on

  constructor(
    readonly partition: string,
    private readonly deps: SessionDeps,
    saved: readonly Cookie[] = [],
  ) {
    this.cookies = new SimulatedCookies(deps.clock, saved)
  }

  keepLocalStorage() {}

  async clear() {
    this.closePages()
    this.cookies.clear()
  }

  closePages() {
    this.#pagesClosed.emit()
  }

  /** Sends one request, without following a redirect. */
  async exchange(
    url: URL,
    { headers, ...sent }: Sent,
    { withCookies = true, once = false }: ExchangeOptions = {},
  ): Promise<Received> {
    const own = { 'user-agent': this.deps.userAgent(), ...(withCookies && this.cookies.headerFor(url)) }
    const { status, body, ...answer } = await this.#send(
      url,
      { ...sent, headers: { ...own, ...headers } },
      once,
    )
    const readable = new Headers()
    for (const [name, value] of Object.entries(answer.headers)) {
      for (const text of [value].flat()) {
        if (name.toLowerCase() !== 'set-cookie') readable.append(name, text)
        else if (withCookies) this.cookies.take(text, url.hostname)
      }
    }
    return { status, body, url, headers: readable }
  }

  /** Browsers repeat a request by themselves when a connection breaks that they have used before. */
  async #send(url: URL, sent: Sent, once: boolean) {
    const { network } = this.deps
    const repeats = this.#connected.delete(url.host) && !once
    const answer = await network.send(url, sent).catch((error: unknown) => {
      if (repeats && codeOf(error) === 'ERR_EMPTY_RESPONSE') return network.send(url, sent)
      throw error
    })
    this.#connected.add(url.host)
    return answer
  }

  async fetch(url: string, request: SessionRequest = {}): Promise<SessionResponse> {
    const { timeoutMs = LIMIT_MS, signal: outer, ...sent } = request
    const first = new URL(url)
    const ask = (signal: AbortSignal) =>
      follow(
        first,
        { ...sent, signal },
        (target, next) => this.exchange(target, next),
        ({ origin }) => origin === first.origin,
      )
    const answer = await withDeadline(this.deps.clock, timeoutMs, ask, outer).catch((error: unknown) => {
      if (error instanceof DeadlineError) throw new DOMException(error.message, 'TimeoutError')
      if (!(error instanceof ConnectionError)) throw error
      // The session of a real browser is not told more of a connection that broke.
      const code = error.code === 'ERR_EMPTY_RESPONSE' ? 'ERR_FAILED' : error.code
      throw Object.assign(new Error(`Nothing answered: ${code}`), { code })
    })
    const bytes = Buffer.from(answer.body)
    const text = () => new TextDecoder().decode(bytes)
    return {
      status: answer.redirectedTo ? 0 : answer.status,
      url: answer.url.href,
      headers: Object.fromEntries(answer.headers),
      redirectedTo: answer.redirectedTo?.href,
      text,
      json: () => JSON.parse(text()),
      bytes: () => bytes,
    }
  }
}
