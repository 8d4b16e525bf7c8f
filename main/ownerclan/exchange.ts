import type { DiagLogInput } from '../../shared/diagnostics/log-record'
import { MINUTE } from '../../shared/base/time'
import { CallContext } from '../base/call-context'
import type { Clock } from '../base/clock'
import { codeOf } from '../base/errors'
import type { HttpClient } from '../base/http-client'
import { classifyError, classifyHttpStatus } from '../diagnostics/classify'
import { failContract } from '../diagnostics/contracts'
import { diag } from '../diagnostics/diag'
import { delayBetween } from '../market/traffic/jitter'
import { answerOf, codesIn, dataIn, errorsIn, isPage, messageIn } from './answer'
import { LOGIN_MESSAGE, OcRequestError } from './request-error'

const ADDRESSES = {
  login: { url: 'https://auth.ownerclan.com/auth', path: '/auth' },
  api: { url: 'https://api.ownerclan.com/v1/graphql', path: '/v1/graphql' },
}

type Service = keyof typeof ADDRESSES

const ATTEMPTS = 3
const RETRY_WAIT_MS = 1500

/** Without an error of the service itself, they say nothing about what was asked: access, a request that came too slowly. */
const NOT_LOOKED_AT = [403, 408]

const REFUSED_TOKEN = /\b(?:UNAUTHENTICATED|UNAUTHORIZED|INVALID_TOKEN|TOKEN_EXPIRED)\b/i

export interface ExchangeDeps {
  clock: Clock
  http: Pick<HttpClient, 'send'>
  random?: () => number
}

export interface OwnerclanCall {
  body: object
  token?: string
  /** It changes something at the supplier, such as buying. It is sent once only: nobody knows whether it arrived. */
  destructive?: boolean
  /** Asked when it is the call's turn, which may come minutes later. After a no it is not sent. */
  isWanted?(): boolean
  /** Throws when an answer is not built as we know it. */
  check?(answer: unknown, status: number): void
}

interface Reply {
  status: number
  /** A JSON value, or text. */
  answer: unknown
}

/** Work that waits for its turn. */
class Queue {
  #last: Promise<unknown> = Promise.resolve()

  add<Result>(work: () => Promise<Result>): Promise<Result> {
    const turn = this.#last.then(work)
    this.#last = turn.catch(() => {})
    return turn
  }
}

/**
 * Sends requests to the supplier, one after another for the whole application. A retry and the wait before it keep the
 * turn.
 */
export class OwnerclanExchange {
  readonly #queue = new Queue()
  /** The turn that the calling work has. */
  readonly #turn = new CallContext<Queue>()
  /** The turn that several requests share now. */
  #shared: Queue | undefined

  constructor(private readonly deps: ExchangeDeps) {}

  /** Resolves with the JSON value or the text of the answer. An answer with GraphQL errors is one, too. */
  send(to: Service, call: OwnerclanCall): Promise<unknown> {
    const queue = this.hasTurn() ? this.#shared : undefined
    return (queue ?? this.#queue).add(() => this.#attempts(to, call))
  }

  /** All that the work asks goes out in one turn: nothing else is asked meanwhile. */
  inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    if (this.hasTurn()) return work()
    return this.#queue.add(async () => {
      const turn = new Queue()
      this.#shared = turn
      try {
        return await this.#turn.run(turn, work)
      } finally {
        this.#shared = undefined
      }
    })
  }

  /** Whoever has it must not wait for requests of others: they begin when it ends. */
  hasTurn(): boolean {
    return this.#shared !== undefined && this.#turn.get() === this.#shared
  }

  async #attempts(to: Service, call: OwnerclanCall): Promise<unknown> {
    const { clock, random } = this.deps
    if (call.isWanted?.() === false) {
      throw new OcRequestError('no longer wanted', { definitelyRejected: true, unsent: true })
    }
    for (let attempt = 1; ; attempt++) {
      const again = !call.destructive && attempt < ATTEMPTS
      let reply: Reply
      try {
        reply = await this.#post(to, call)
      } catch (error) {
        if (!again) throw noAnswer(to, error)
        await clock.sleep(RETRY_WAIT_MS * attempt)
        continue
      }
      const limited = isRateLimit(reply)
      if (!again || !(limited || reply.status === 502)) return read(to, call, reply, limited)
      await clock.sleep(limited ? delayBetween(1000, 2000, random) : RETRY_WAIT_MS * attempt)
    }
  }

  async #post(to: Service, { body, token, destructive }: OwnerclanCall): Promise<Reply> {
    const { status, text } = await this.deps.http.send(ADDRESSES[to].url, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        ...(token === undefined ? {} : { authorization: `Bearer ${token}` }),
      },
      body: JSON.stringify(body),
      timeoutMs: destructive ? 2 * MINUTE : MINUTE,
      newConnection: destructive,
    })
    return { status, answer: answerOf(text) }
  }
}

function isRateLimit({ status, answer }: Reply): boolean {
  if (status === 429) return true
  const message = messageIn(answer)
  return /RATE_LIMIT|요청이 많아/.test(`${codesIn(answer)} ${message}`) || /too many requests/i.test(message)
}

function read(to: Service, call: OwnerclanCall, reply: Reply, limited: boolean): unknown {
  const { status, answer } = reply
  // Before anything else: a refused token may come with an error page, and only a new login helps.
  if (status === 401 || REFUSED_TOKEN.test(codesIn(answer))) throw refusedToken(to, call, reply)
  if (to === 'api' && status !== 429 && status < 500) assertKnownApi(reply)
  if (limited || status < 200 || status > 299) throw refusedRequest(to, reply, limited)
  call.check?.(answer, status)
  log(to, { code: 'SUCCESS', message: '오너클랜 요청 완료' }, status)
  return answer
}

function refusedToken(to: Service, { destructive }: OwnerclanCall, { status, answer }: Reply) {
  const isRefused = !(destructive && dataIn(answer, 'createOrder'))
  log(to, { code: 'HTTP_FAILED', message: '오너클랜 요청 실패', cls: 'auth' }, status)
  return new OcRequestError('401 UNAUTHENTICATED', {
    cls: 'auth',
    tokenError: isRefused,
    definitelyRejected: isRefused,
  })
}

/** Throws when the supplier has moved or rebuilt what we ask. */
function assertKnownApi({ status, answer }: Reply) {
  const isGone = status === 404 || status === 410
  const noData = isPage(answer) && !isGone
  if (!isGone && !noData && !/Cannot query field|Unknown type/.test(messageIn(answer))) return
  const expected = `GraphQL 경로·스키마 변경(HTTP ${status})`
  failContract('ownerclan', 'api', expected, { status, method: 'POST', noData })
}

function refusedRequest(to: Service, { status, answer }: Reply, limited: boolean) {
  const message = messageIn(answer)
  // A guard before the service turns requests away without looking at them.
  const isUnseen = to === 'api' && NOT_LOOKED_AT.includes(status) && errorsIn(answer) === undefined
  const cls = limited || status < 400 || isUnseen ? 'upstream' : classifyHttpStatus(status)
  log(to, { code: 'HTTP_FAILED', message: '오너클랜 요청 실패', cls }, status)
  const details = { cls, rateLimited: limited }
  return to === 'login'
    ? new OcRequestError(LOGIN_MESSAGE, { ...details, told: '' })
    : new OcRequestError(`HTTP ${status}: ${message || `HTTP ${status}`}`, { ...details, told: message })
}

function noAnswer(to: Service, error: unknown): OcRequestError {
  const cls = classifyError(error)
  log(to, { code: 'NETWORK_FAILED', message: '오너클랜 요청 연결 실패', cls, errorCode: codeOf(error) })
  // Orders are sorted by these words (`classifyOrderError`).
  const message = codeOf(error) === 'TIMEOUT' ? 'timeout' : 'network fetch failed'
  return new OcRequestError(to === 'login' ? LOGIN_MESSAGE : message, { cls, cause: error })
}

function log(
  to: Service,
  entry: Pick<DiagLogInput, 'code' | 'message' | 'cls' | 'errorCode'>,
  status?: number,
) {
  diag.log({
    level: entry.code === 'SUCCESS' ? 'info' : 'warn',
    area: 'ownerclan',
    operation: to,
    http: { method: 'POST', path: ADDRESSES[to].path, status },
    ...entry,
  })
}
