import { SECOND } from '../../shared/base/time'
import type { Clock } from '../base/clock'
import { CodedError, codeOf, messageOf } from '../base/errors'
import type { HttpAnswer, HttpClient } from '../base/http-client'
import { diag } from '../diagnostics/diag'
import type { AuthToken } from './auth-token'
import { connectionFault } from './connection-fault'
import { KOVELA_API_BASE } from './config'

const REQUEST_TIMEOUT_MS = 15 * SECOND
const DETAIL_LENGTH = 120
const SERVER_FAULT = '코벨라 서버에 일시적인 문제가 있습니다. 이 PC에서 하실 일은 없습니다.'

/**
 * An id that is empty, `.` or `..`. It would turn the request into one for another route, such as that of all stores.
 */
const EMPTY_PART = /\/\.{0,2}(?=[/?]|$)/

/** The log classifies it by its name, `code` and `status`. */
export class KovelaApiError extends CodedError {
  override readonly publicCode = true

  constructor(
    /** 0 when there was no readable answer. */
    readonly status: number,
    code: string,
    message: string,
    cause?: unknown,
  ) {
    super(code, message, { cause })
  }
}

export const unreadableAnswer = () => new KovelaApiError(0, 'NETWORK', '서버 응답을 읽을 수 없습니다')

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

export interface RequestOptions {
  body?: object
  timeoutMs?: number
  /** Sent in place of the saved token. */
  token?: string
  /** For signing in and out, where an expired session must neither be renewed nor reported. */
  sessionless?: boolean
}

export interface KovelaRequestDeps {
  http: Pick<HttpClient, 'send'>
  clock: Clock
  token: AuthToken
  /** Tells the page that the session has ended for good. */
  expired: () => void
  /** The proxy in the system's settings, if any. */
  proxy?: () => Promise<string | undefined>
}

/** Sends calls to the backend. None is sent twice by itself: the caller decides what a failure means. */
export class KovelaRequest {
  #renewSession: (() => Promise<boolean>) | undefined
  /** The token that ended last, and whether there is a new one. */
  #ended: { token: string | undefined; renewed: Promise<boolean> } | undefined

  /** What was wrong with the last call, where it was more than a network that was away. */
  fault: string | undefined
  #wasReached = false

  constructor(private readonly deps: KovelaRequestDeps) {}

  /** `renew` returns false when the session has ended for good and the page must be told. */
  onSessionExpired(renew: () => Promise<boolean>) {
    this.#renewSession = renew
  }

  /** Resolves with the parsed answer, not validated; undefined when it has no content. */
  async send(method: Method, route: string, options: RequestOptions = {}): Promise<unknown> {
    if (EMPTY_PART.test(route)) throw new CodedError('INVALID_ID', '올바르지 않은 항목입니다.')
    const { token } = this.deps
    await token.ready
    const used = options.token ?? token.loadToken()
    const answer = await this.#exchange(method, route, used, options)
    if (answer.status === 204) return undefined
    if (answer.status >= 200 && answer.status <= 299) return parsed(answer.text)

    const error = refusalIn(answer)
    if (error.status === 401 && error.code === 'SESSION_INVALID' && !options.sessionless) {
      await this.#sessionEnded(used)
    }
    throw error
  }

  async #exchange(
    method: Method,
    route: string,
    token: string | undefined,
    { body, timeoutMs = REQUEST_TIMEOUT_MS }: RequestOptions,
  ): Promise<HttpAnswer> {
    const { http, clock } = this.deps
    const start = clock.now()
    const headers = {
      accept: 'application/json',
      'content-type': 'application/json',
      ...(token !== undefined && { authorization: `Bearer ${token}` }),
    }
    try {
      const answer = await http.send(`${KOVELA_API_BASE}${route}`, {
        method,
        headers,
        timeoutMs,
        ...(body && { body: JSON.stringify(body) }),
      })
      this.#wasReached = true
      this.fault = answer.status === 429 || answer.status >= 500 ? SERVER_FAULT : undefined
      return answer
    } catch (error) {
      const errorCode = codeOf(error) ?? (error instanceof Error ? error.name : 'UNKNOWN')
      const detail = messageOf(error, '').slice(0, DETAIL_LENGTH)
      diag.log({
        level: 'info',
        area: 'kovela',
        operation: 'api',
        code: 'NETWORK_FAILED',
        message: `코벨라 서버 요청 실패 — ${errorCode}${detail && `: ${detail}`}`,
        // The log keeps no whole store id.
        http: { method, path: route.split('?')[0]?.replace(/^\/stores\/[^/]+/, '/stores/:id') },
        durationMs: clock.now() - start,
        errorCode,
      })
      // Where calls have come through, no proxy is needed.
      const proxy = this.#wasReached ? undefined : await this.deps.proxy?.().catch(() => undefined)
      this.fault = connectionFault(error, proxy)
      const message = ['서버에 연결할 수 없습니다', this.fault].filter(Boolean).join('. ')
      throw new KovelaApiError(0, 'NETWORK', message, error)
    }
  }

  /** Ignores a late answer to an old token: it says nothing about the present one. */
  async #sessionEnded(used: string | undefined) {
    const { token, expired } = this.deps
    const held = token.loadToken()
    if (held !== undefined && held !== used) return
    // Once for each token: a wrong password that is tried again and again may lock the account.
    if (held !== undefined || this.#ended?.token !== used) {
      token.deleteToken()
      this.#ended = { token: used, renewed: this.#renewSession?.() ?? Promise.resolve(false) }
    }
    if (!(await this.#ended?.renewed)) expired()
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw unreadableAnswer()
  }
}

/** The backend's code and message are used only when both are there. */
function refusalIn({ status, text }: HttpAnswer): KovelaApiError {
  try {
    const { code, message } = Object(JSON.parse(text))
    if (typeof code === 'string' && typeof message === 'string') {
      return new KovelaApiError(status, code, message)
    }
  } catch {
    // An HTML page of a proxy, which means nothing to the seller.
  }
  return new KovelaApiError(status, `HTTP_${status}`, `코벨라 서버 요청에 실패했습니다. (HTTP ${status})`)
}
