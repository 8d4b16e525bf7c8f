import type { CDPSession, Page, Protocol } from 'puppeteer-core'
import type { BrowserProcess } from '../parts'

interface PageRequest {
  url: string
  method: string
  headers: Record<string, string>
  body?: string | Uint8Array
}

export interface PageAnswer {
  status: number
  url: string
  headers: [name: string, value: string][]
  body: Buffer
  /** The target of a redirect to another origin, to which no request was sent. */
  redirectedTo?: string
}

/** Why a request failed. The page itself only learns that it did. */
interface Fate {
  redirectedTo?: string
  failure?: string
}

type PausedRequest = Protocol.Fetch.RequestPausedEvent

const redirects = new Set([301, 302, 303, 307, 308])

/** Runs in the page. The body travels as base64, because as text it would lose bytes that are not valid UTF-8. */
const sendRequest = `async ({ url, method, contentType, text, base64 }) => {
  const body = base64 === undefined ? text : await (await fetch('data:;base64,' + base64)).arrayBuffer()
  const headers = contentType === undefined ? {} : { 'content-type': contentType }
  const answer = await fetch(url, { method, headers, body })
  const content = await answer.blob()
  const address = await new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(content)
  })
  return { status: answer.status, url: answer.url, headers: [...answer.headers], body: address.split(',')[1] ?? '' }
}`

/**
 * A blank hidden page on an origin whose server was not asked for it. The browser treats its requests and its storage
 * as the origin's own, with cookies and connections.
 */
export class OriginPage {
  #headers: Record<string, string> = {}
  #fate: Fate = {}

  private constructor(
    readonly origin: string,
    private readonly page: Page,
    private readonly client: CDPSession,
  ) {}

  static async open(browser: BrowserProcess, contextId: string, origin: string): Promise<OriginPage> {
    const page = await browser.hiddenPage(contextId)
    try {
      const client = await page.createCDPSession()
      const opened = new OriginPage(origin, page, client)
      page.on('error', () => opened.close())
      client.on('Fetch.requestPaused', (paused) => {
        // Fails when the page has closed meanwhile.
        opened.#decide(paused).catch(() => {})
      })
      await Promise.all([
        client.send('Fetch.enable', {
          patterns: [{ urlPattern: '*' }, { urlPattern: '*', requestStage: 'Response' }],
        }),
        page.setBypassServiceWorker(true),
      ])
      await page.goto(`${origin}/`, { waitUntil: 'domcontentloaded' })
      return opened
    } catch (error) {
      page.close().catch(() => {})
      throw error
    }
  }

  /** Call it for one request at a time. */
  async send({ url, method, headers, body }: PageRequest): Promise<PageAnswer> {
    // The page may only set the content type. The other headers are added when the request leaves the browser.
    const own = new Map(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))
    const contentType = own.get('content-type')
    own.delete('content-type')
    this.#headers = Object.fromEntries(own)
    const fate: Fate = {}
    this.#fate = fate
    const sent = typeof body === 'string' ? { text: body } : { base64: body && toBase64(body) }
    try {
      const answer = await this.run<Omit<PageAnswer, 'body'> & { body: string }>(sendRequest, {
        url,
        method,
        contentType,
        ...sent,
      })
      return { ...answer, body: Buffer.from(answer.body, 'base64') }
    } catch (error) {
      const { redirectedTo, failure } = fate
      if (redirectedTo !== undefined) {
        return { status: 0, url, headers: [], body: Buffer.alloc(0), redirectedTo }
      }
      if (failure === undefined) throw error
      throw Object.assign(new Error(`Nothing answered: ${failure}`), { code: failure })
    }
  }

  /** Calls a function in the page with one plain argument. There is no time limit. */
  async run<T>(script: string, argument: unknown): Promise<T> {
    const { result, exceptionDetails } = await this.client.send(
      'Runtime.evaluate',
      {
        expression: `(${script})(JSON.parse(${JSON.stringify(JSON.stringify(argument))}))`,
        awaitPromise: true,
        returnByValue: true,
      },
      { timeout: 0 },
    )
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    const value: T = result.value
    return value
  }

  isClosed(): boolean {
    return this.page.isClosed()
  }

  /** Also aborts the running request. */
  close(): void {
    this.page.close().catch(() => {})
  }

  async #decide(paused: PausedRequest): Promise<void> {
    const { requestId, request, resourceType, responseStatusCode, responseErrorReason } = paused
    if (resourceType === 'Document') {
      const responseHeaders = [{ name: 'content-type', value: 'text/html' }]
      await this.client.send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders })
    } else if (responseErrorReason !== undefined) {
      this.#fate.failure = networkError(responseErrorReason)
      await this.client.send('Fetch.continueRequest', { requestId })
    } else if (responseStatusCode === undefined) {
      const headers = Object.entries({ ...lowerCaseNames(request.headers), ...this.#headers })
      await this.client.send('Fetch.continueRequest', {
        requestId,
        headers: headers.map(([name, value]) => ({ name, value })),
      })
    } else {
      const elsewhere = this.#redirectElsewhere(paused)
      if (elsewhere === undefined) {
        await this.client.send('Fetch.continueRequest', { requestId })
      } else {
        this.#fate.redirectedTo = elsewhere
        await this.client.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      }
    }
  }

  #redirectElsewhere({ request, responseStatusCode, responseHeaders }: PausedRequest): string | undefined {
    if (!redirects.has(responseStatusCode ?? 0)) return undefined
    const location = responseHeaders?.find(({ name }) => name.toLowerCase() === 'location')?.value
    if (location === undefined || !URL.canParse(location, request.url)) return undefined
    const target = new URL(location, request.url)
    return target.origin === this.origin ? undefined : target.href
  }
}

/** `NameNotResolved` becomes `ERR_NAME_NOT_RESOLVED`, the name that browsers show. */
function networkError(reason: Protocol.Network.ErrorReason): string {
  return `ERR${reason.replace(/[A-Z]/g, (letter) => `_${letter}`).toUpperCase()}`
}

function lowerCaseNames(headers: Record<string, string>): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))
}

function toBase64(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
}
