import { Readable, Transform, addAbortSignal, pipeline } from 'node:stream'
import { type Clock, DeadlineError, withDeadline } from './clock'
import { CodedError, codeOf, messageOf } from './errors'

export interface HttpRequest {
  method?: string
  headers?: Record<string, string>
  body?: string | Uint8Array
  /** For the whole exchange: connecting, the headers and the body of the response. */
  timeoutMs: number
  signal?: AbortSignal
  /**
   * Never reuses an open connection. The server may be closing it at this moment, and then nobody can tell whether
   * the request arrived. A purchase must not be sent like that.
   */
  newConnection?: boolean
  maxBytes?: number
}

interface AnswerHead {
  status: number
  /** Lower-case names. */
  headers: Record<string, string>
}

export interface HttpAnswer extends AnswerHead {
  text: string
}

interface HttpFile extends AnswerHead {
  bytes: Uint8Array
}

export interface HttpStream extends AnswerHead {
  /** Destroying it ends the transfer, as leaving a `for await` does. */
  body: Readable
}

export interface OutgoingRequest {
  url: URL
  method: string
  headers: Record<string, string>
  body?: string | Uint8Array
  newConnection?: boolean
  /** Ends the exchange at any moment, also while the body of the response comes in. */
  signal: AbortSignal
}

/** The way on which requests leave this process: `Sockets`, or function calls where there is no network. */
export interface Connection {
  /** Resolves when the headers of the response are there. Rejects with an error whose `code` tells what failed. */
  send(request: OutgoingRequest): Promise<HttpStream>
  stop(): void
}

/**
 * There was no complete response. The code is `TIMEOUT`, `ANSWER_TOO_LARGE`, or that of the system for a failed
 * connection (`ECONNREFUSED`, `ECONNRESET`, `ENOTFOUND`).
 */
export class NoAnswerError extends CodedError {}

const MAX_BYTES = 32 * 1024 * 1024
const MOST_REDIRECTS = 5

/**
 * Sends requests to services over https. A response with any status is returned. It never retries, because only the
 * caller knows what may be sent twice.
 */
export class HttpClient {
  constructor(private readonly deps: { clock: Clock; connection: Connection }) {}

  /**
   * Rejects with a `NoAnswerError`, or with the signal's reason if that was aborted. Doesn't follow redirects: only the
   * caller knows where its token may go.
   */
  async send(url: string, call: HttpRequest): Promise<HttpAnswer> {
    const { bytes, ...head } = await this.download(url, call)
    return { ...head, text: new TextDecoder().decode(bytes) }
  }

  /** The same for a response that is no text. */
  async download(url: string, call: HttpRequest): Promise<HttpFile> {
    const { method = 'GET', headers = {}, body, newConnection, maxBytes = MAX_BYTES } = call
    const exchange = async (signal: AbortSignal) => {
      const request = { url: secure(url), method, headers, body, newConnection, signal }
      const answer = await this.deps.connection.send(request)
      checkLength(answer, maxBytes)
      const parts: Uint8Array[] = []
      let size = 0
      for await (const part of answer.body) {
        size += part.length
        if (size > maxBytes) throw tooLarge(maxBytes)
        parts.push(part)
      }
      return { status: answer.status, headers: answer.headers, bytes: Buffer.concat(parts) }
    }
    try {
      return await withDeadline(this.deps.clock, call.timeoutMs, exchange, call.signal)
    } catch (error) {
      throw failure(error, call.signal)
    }
  }

  /**
   * Requests a public file, with neither cookies nor a token, and follows redirects. Resolves when the headers are there:
   * read the body, or destroy it. The time limit is the signal's.
   *
   * An `http:` address gives pictures only, of at most 32 MB: anybody on the way may have put something else there.
   */
  async get(address: string, { signal }: { signal: AbortSignal }): Promise<HttpStream> {
    try {
      let url = addressIn(address)
      for (let redirects = 0; ; redirects++) {
        const isOpen = url.protocol === 'http:'
        const request = { url: isOpen ? url : secure(url), method: 'GET', headers: {}, signal }
        const answer = await this.deps.connection.send(request)
        const { status, headers } = answer
        if (status < 300 || status > 399 || headers.location === undefined || redirects === MOST_REDIRECTS) {
          const { body } = isOpen ? picture(answer) : answer
          // Nobody hears the failure of a body that is not read.
          return { status, headers, body: addAbortSignal(signal, body).on('error', () => {}) }
        }
        answer.body.destroy()
        url = addressIn(headers.location, url)
      }
    } catch (error) {
      throw failure(error, signal)
    }
  }

  /** Stores a file at an address that is its own permission. The time limit is the signal's. */
  async put(
    url: string,
    bytes: Uint8Array,
    { headers = {}, signal }: { headers?: Record<string, string>; signal: AbortSignal },
  ): Promise<{ status: number }> {
    try {
      const request = { url: secure(url), method: 'PUT', headers, body: bytes, signal }
      const { status, body } = await this.deps.connection.send(request)
      // Read to its end, so that the next file can take the same connection.
      body.on('error', () => {}).resume()
      return { status }
    } catch (error) {
      throw failure(error, signal)
    }
  }

  stop() {
    this.deps.connection.stop()
  }
}

/** What the caller is told of a failure. */
function failure(error: unknown, signal?: AbortSignal): unknown {
  if (signal?.aborted) return signal.reason
  if (error instanceof NoAnswerError) return error
  if (error instanceof DeadlineError) {
    return new NoAnswerError('TIMEOUT', error.message, { cls: 'upstream', cause: error })
  }
  return new NoAnswerError(codeOf(error) ?? 'UNKNOWN', messageOf(error), { cls: 'network', cause: error })
}

function addressIn(text: string, base?: URL): URL {
  if (URL.canParse(text, base)) return new URL(text, base)
  throw new NoAnswerError('NO_ADDRESS', 'This is no address')
}

function secure(address: string | URL): URL {
  const url = new URL(address)
  if (url.protocol === 'https:') return url
  throw new NoAnswerError('NOT_SECURE', `${url.protocol} addresses are not asked`)
}

function picture(answer: HttpStream): HttpStream {
  const { status, headers, body } = answer
  const isFound = status >= 200 && status < 300
  // Some servers don't name the type of their pictures.
  if (isFound && /^(image\/|(application|binary)\/octet-stream|$)/i.test(headers['content-type'] ?? '')) {
    return limited(answer, MAX_BYTES)
  }
  body.destroy()
  if (isFound) throw new NoAnswerError('NO_PICTURE', `${headers['content-type']} is no picture`)
  return { ...answer, body: Readable.from([]) }
}

const tooLarge = (maxBytes: number) =>
  new NoAnswerError('ANSWER_TOO_LARGE', `The answer is longer than ${maxBytes} bytes`)

function checkLength({ headers, body }: HttpStream, maxBytes: number) {
  if (!(Number(headers['content-length']) > maxBytes)) return
  body.destroy()
  throw tooLarge(maxBytes)
}

/** Its body fails as soon as it is longer. */
function limited(answer: HttpStream, maxBytes: number): HttpStream {
  checkLength(answer, maxBytes)
  let size = 0
  const counted = new Transform({
    transform(part: Uint8Array, _encoding, done) {
      size += part.length
      if (size > maxBytes) done(tooLarge(maxBytes))
      else done(null, part)
    },
  })
  return { ...answer, body: pipeline(answer.body, counted, () => {}) }
}
