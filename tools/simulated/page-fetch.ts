import { askPermission, assertReadable } from './cors'
import type { Sent } from './network'
import { follow, type Received } from './redirects'
import type { SimulatedSession } from './session'

/** What browsers call a text of which nothing else is said. */
const PLAIN = { 'content-type': 'text/plain;charset=UTF-8' }

interface FetchingPage {
  session: SimulatedSession
  url: URL
  ended: AbortSignal
  /** Whether changes must not be repeated now. */
  sendsOnce: () => boolean
}

/** The `fetch` of a page. */
export function pageFetch({ session, url: page, ended, sendsOnce }: FetchingPage): typeof fetch {
  const { origin } = page
  return async (input, init) => {
    // Node makes a stream of each text, and that would take longer than the whole request.
    const text = typeof init?.body === 'string' ? init.body : undefined
    const options = text === undefined ? init : { ...init, body: null }
    const request = new Request(input instanceof Request ? input : new URL(input, page), options)
    const { method, credentials, signal } = request

    async function send(url: URL, sent: Sent): Promise<Received> {
      const isOwn = url.origin === origin
      const withCookies = credentials === 'include' || (credentials === 'same-origin' && isOwn)
      if (!isOwn)
        await askPermission(origin, sent, (question) =>
          session.exchange(url, question, { withCookies: false }),
        )
      const headers = { accept: '*/*', ...senderOf(page, url, sent.method), ...sent.headers }
      const once = sent.method !== 'GET' && sendsOnce()
      const answer = await session.exchange(url, { ...sent, headers }, { withCookies, once })
      if (!isOwn) assertReadable(origin, answer, withCookies)
      return answer
    }

    const sent: Sent = {
      method,
      headers: { ...(text !== undefined && PLAIN), ...Object.fromEntries(request.headers) },
      body: text ?? (await bytesOf(request)),
    }
    const answer = await untilAnyOf([signal, ended], (either) =>
      follow(new URL(request.url), { ...sent, signal: either }, send),
    ).catch((error: unknown) => {
      throw signal.aborted ? signal.reason : new TypeError('Failed to fetch', { cause: error })
    })
    return new PageResponse(answer)
  }
}

const bytesOf = async (request: Request) =>
  request.body === null ? undefined : new Uint8Array(await request.arrayBuffer())

/** Its body has arrived as a whole. Node would read it through streams, and that takes longer than all else here. */
class PageResponse extends Response {
  #isRead = false

  constructor(private readonly received: Received) {
    super(null, received)
  }

  override get url() {
    return this.received.url.href
  }

  override get bodyUsed() {
    return this.#isRead
  }

  override clone() {
    if (this.#isRead) throw new TypeError('The body has been read already')
    return new PageResponse(this.received)
  }

  override async arrayBuffer() {
    return new Uint8Array(Buffer.from(this.#read())).buffer
  }

  override async text() {
    const body = this.#read()
    return typeof body === 'string' ? body : new TextDecoder().decode(body)
  }

  override async json() {
    return JSON.parse(await this.text())
  }

  override async blob() {
    return new Blob([await this.arrayBuffer()], { type: this.headers.get('content-type') ?? '' })
  }

  #read() {
    if (this.#isRead) throw new TypeError('The body has been read already')
    this.#isRead = true
    return this.received.body
  }
}

/** The signal of the work is aborted with the first of these. A page that stays open for days keeps nothing of it. */
async function untilAnyOf<Result>(
  signals: readonly AbortSignal[],
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const first = new AbortController()
  const stops = signals.map((signal) => {
    const stop = () => first.abort(signal.reason)
    if (signal.aborted) stop()
    else signal.addEventListener('abort', stop)
    return () => signal.removeEventListener('abort', stop)
  })
  try {
    return await work(first.signal)
  } finally {
    for (const stop of stops) stop()
  }
}

/** How browsers name the page that sends a request. */
function senderOf({ origin, pathname, search }: URL, url: URL, method = 'GET'): Record<string, string> {
  if (url.origin !== origin) return { referer: `${origin}/`, origin }
  const referer = origin + pathname + search
  return method === 'GET' ? { referer } : { referer, origin }
}
