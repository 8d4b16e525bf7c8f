import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { Agent, request } from 'node:https'
import { type Clock, DeadlineError, withDeadline } from './clock'
import { CodedError, codeOf, messageOf } from './errors'

export interface HttpRequest {
  method?: string
  headers?: Record<string, string>
  body?: string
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

export interface HttpFile extends AnswerHead {
  bytes: Uint8Array
}

/** Hosts that are served by this machine. */
export interface LocalHosts {
  port: number
  /** A leading `*.` includes all subdomains. */
  hosts: readonly string[]
  /** The only certificate that is trusted (PEM). */
  certificate: string
}

/**
 * There was no complete response. The code is `TIMEOUT`, `ANSWER_TOO_LARGE`, or that of the system for a failed
 * connection (`ECONNREFUSED`, `ECONNRESET`, `ENOTFOUND`).
 */
export class NoAnswerError extends CodedError {}

interface Target {
  protocol: string
  hostname: string
  port: string | number
  path: string
  headers?: Record<string, string>
  servername?: string
  ca?: string
}

/**
 * Servers close idle connections after 5 seconds or later. We close them first, so that no request is sent into a
 * closing one.
 */
const IDLE_MS = 4000
const MAX_BYTES = 32 * 1024 * 1024

/**
 * Sends requests to JSON services over https. A response with any status is returned. It neither retries nor follows
 * redirects, because only the caller knows what may be sent twice and where its token may go.
 */
export class HttpClient {
  readonly #agent = new Agent({ keepAlive: true, timeout: IDLE_MS })
  readonly #clock: Clock
  #local: LocalHosts | undefined

  constructor(deps: { clock: Clock }) {
    this.#clock = deps.clock
  }

  /** Development runs only: these hosts are served by this machine, and no other host can be reached. */
  route(local: LocalHosts) {
    this.#local = local
  }

  /** Rejects with a `NoAnswerError`, or with the signal's reason if that was aborted. */
  async send(url: string, call: HttpRequest): Promise<HttpAnswer> {
    const { bytes, ...head } = await this.download(url, call)
    return { ...head, text: new TextDecoder().decode(bytes) }
  }

  /** The same for a body that is no text. */
  async download(url: string, call: HttpRequest): Promise<HttpFile> {
    const target = this.#target(new URL(url))
    const agent = call.newConnection ? false : this.#agent
    try {
      return await withDeadline(
        this.#clock,
        call.timeoutMs,
        (signal) => exchange(target, call, agent, signal),
        call.signal,
      )
    } catch (error) {
      if (call.signal?.aborted && error === call.signal.reason) throw error
      if (error instanceof DeadlineError) {
        throw new NoAnswerError('TIMEOUT', error.message, { cls: 'upstream', cause: error })
      }
      throw new NoAnswerError(codeOf(error) ?? 'UNKNOWN', messageOf(error), { cls: 'network', cause: error })
    }
  }

  /** The body of a response as it comes in, without a time limit. Rejects unless the status is 200. */
  async open(url: string, signal: AbortSignal): Promise<IncomingMessage> {
    const sent = request({ ...this.#target(new URL(url)), agent: this.#agent, signal })
    sent.on('error', () => {})
    sent.end()
    const [response]: IncomingMessage[] = await once(sent, 'response')
    if (response?.statusCode === 200) return response
    response?.destroy()
    throw new NoAnswerError('HTTP_STATUS', `The answer has the status ${response?.statusCode}`)
  }

  stop() {
    this.#agent.destroy()
  }

  #target({ protocol, hostname, port, host, pathname, search }: URL): Target {
    const path = pathname + search
    if (!this.#local) return { protocol, hostname, port, path }
    const served = this.#local.hosts.some((name) =>
      name.startsWith('*.') ? hostname.endsWith(name.slice(1)) : hostname === name,
    )
    if (!served) throw new NoAnswerError('HOST_NOT_SERVED', `${hostname} is not served in this run`)
    return {
      protocol,
      hostname: '127.0.0.1',
      port: this.#local.port,
      path,
      servername: hostname,
      headers: { host },
      ca: this.#local.certificate,
    }
  }
}

async function exchange(
  target: Target,
  call: HttpRequest,
  agent: Agent | false,
  signal: AbortSignal,
): Promise<HttpFile> {
  const headers = { ...target.headers, ...call.headers }
  const sent = request({ ...target, method: call.method ?? 'GET', headers, agent, signal })
  // If the connection breaks after the headers, reading the body below fails.
  sent.on('error', () => {})
  sent.end(call.body)
  const [response]: IncomingMessage[] = await once(sent, 'response')
  if (!response) throw new Error('no response')
  const { maxBytes = MAX_BYTES } = call
  const parts: Buffer[] = []
  let size = 0
  const tooLarge = () => new CodedError('ANSWER_TOO_LARGE', `The answer is longer than ${maxBytes} bytes`)
  if (Number(response.headers['content-length']) > maxBytes) {
    response.destroy()
    throw tooLarge()
  }
  for await (const part of response) {
    parts.push(part)
    size += part.length
    if (size > maxBytes) throw tooLarge()
  }
  return {
    status: response.statusCode ?? 0,
    headers: Object.fromEntries(
      Object.entries(response.headers).map(([name, value]) => [name, String(value)]),
    ),
    bytes: Buffer.concat(parts),
  }
}
