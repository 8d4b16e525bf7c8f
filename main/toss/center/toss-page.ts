import text from '../../../in-page/api-request?text'
import type { Script, WebPage } from '../../../platform/shell'
import { MINUTE, SECOND } from '../../../shared/base/time'
import { pageScript } from '../../base/page-script'
import type { AnswerGuard } from '../../market/center/answer-guard'
import { blockTextOf, readAnswer } from '../../market/center/center-answer'
import { centerFailure, deadline } from '../../market/center/center-deadline'
import { governedScript, localScript } from '../../market/traffic/governed-page'
import type { MarketGovernor } from '../../market/traffic/market-governor'
import { addressOf } from '../../market/center/page-address'
import type { TossStore } from '../accounts/toss-accounts'
import { unwrapTossResponse } from '../envelope'
import { APIS, FRONTEND_SERVICE, type TossApi } from '../hosts'
import { isLoggedOutAnswer, noConnection, serverSilent, TossRequestError } from '../toss-error'

const api = pageScript<typeof import('../../../in-page/api-request')>(text)

interface TossPageDeps {
  governor: MarketGovernor
  guard: AnswerGuard
  page: WebPage
  store: TossStore
  merchantUserId: number
  /** What the work is called in messages. */
  label: string
  /** Called when the account may have been logged out. */
  inDoubt: () => void
  /** Between two requests, more urgent work has its turn. */
  isLong: boolean
}

export interface TossCallOptions {
  /** `GET` by default. */
  method?: 'GET' | 'POST' | 'PUT'
  /** Sent as JSON. */
  body?: unknown
  /** `merchant` for the API of shops and sales figures. */
  host?: TossApi
  /**
   * The request changes nothing, although it is no `GET`: Toss also sends lists that way. The browser may then repeat it
   * by itself when a connection breaks; all others are sent once.
   */
  reads?: boolean
  /** One minute by default. */
  timeoutMs?: number
  /** Called right before the request leaves. When it was not, nothing was sent. */
  leaving?: () => void
}

/** The page gives up a little earlier. That tells a silent server from a page that hangs. */
const ABORT_MARGIN_MS = 1.5 * SECOND

/**
 * A hidden page of the seller center that works for one store. `CenterWork` makes it, and ends it.
 *
 *     const { results } = recordOf(await page.call('/v3/shopping-order/order/histories', { method: 'POST', body, reads: true }))
 */
export class TossPage {
  constructor(private readonly deps: TossPageDeps) {}

  get store(): TossStore {
    return this.deps.store
  }

  /** More urgent work waits for the account. */
  get isWanted(): boolean {
    return this.deps.governor.isWanted()
  }

  /** The number of the store's shop. */
  get merchantId(): number {
    return this.deps.store.merchantId
  }

  /**
   * Sends one request, and returns the content of the answer's envelope. Paths begin after `/api-public`; encode the ids
   * in them. Rejects with
   *
   * - a `MarketCooldownError` during a pause;
   * - a `TossRequestError` when Toss has refused it. Its message is for the seller, not for the log;
   * - an error with the code `TIMEOUT` or `CENTER_UNREACHABLE` when no answer came: whether the request has done its work
   *   is not known if it was `leaving`. The message of a `TIMEOUT` may be logged.
   */
  async call(path: string, options: TossCallOptions = {}): Promise<unknown> {
    const {
      method = 'GET',
      body,
      host = 'api',
      reads = method === 'GET',
      timeoutMs = MINUTE,
      leaving,
    } = options
    if (!/^\/(?!\/)/.test(path)) throw new Error('허용되지 않은 토스쇼핑 API 경로입니다.')
    const { governor, guard, page, store, label, inDoubt } = this.deps
    const sent = {
      method,
      headers: { ...this.#headers(), ...(body !== undefined && { 'content-type': 'application/json' }) },
      body: body === undefined ? undefined : JSON.stringify(body),
    }
    const script = api.call('send', `${APIS[host]}${path}`, sent, timeoutMs - ABORT_MARGIN_MS)
    const tooLong = `토스쇼핑 ${label} 응답 시간 초과`
    const run = () =>
      this.#inTime(tooLong, timeoutMs, (limitMs) =>
        page.run(script, { timeoutMs: limitMs, sendOnce: !reads }),
      )
    if (this.deps.isLong) await governor.giveWay()
    const reply = await governedScript(governor, 'toss', page, run, leaving).catch((error) => {
      // The page may have gone to the login.
      inDoubt()
      throw centerFailure(error)
    })
    if (reply.failure !== undefined) {
      // It may be a block that the page cannot read. The account check sees more.
      inDoubt()
      throw reply.timedOut ? serverSilent(tooLong) : noConnection(reply.failure)
    }
    const answer = readAnswer(reply.status, reply.text)
    governor.observe('toss', answer.status, blockTextOf(answer))
    const verdict = guard.check({ method, host, path }, answer, store.storeId)
    try {
      return unwrapTossResponse(answer, verdict, `${method} ${path.split('?')[0]}`)
    } catch (error) {
      const isForbidden = error instanceof TossRequestError && error.status === 403
      if (isForbidden || isLoggedOutAnswer(error)) inDoubt()
      throw error
    }
  }

  /** Waits for something that is not the center. More urgent work has its turn meanwhile. */
  meanwhile<Result>(work: Promise<Result>): Promise<Result> {
    return this.deps.governor.givingWay(work)
  }

  /** Runs a script that sends no request, such as one that makes a picture smaller. */
  evaluate<Answer>(script: Script<Answer>): Promise<Answer> {
    const { page, label } = this.deps
    return localScript(page, () =>
      this.#inTime(`토스쇼핑 ${label} 이미지 처리 시간 초과`, MINUTE, (timeoutMs) =>
        page.run(script, { timeoutMs }),
      ),
    )
  }

  #headers() {
    const { merchantUserId } = this.deps
    return {
      'x-merchant-id': String(this.merchantId),
      'x-merchant-user-id': String(merchantUserId),
      ...FRONTEND_SERVICE,
    }
  }

  #inTime<Answer>(
    tooLong: string,
    timeoutMs: number,
    run: (limitMs: number) => Promise<Answer>,
  ): Promise<Answer> {
    const message = `${tooLong} — 페이지가 답하지 않음(화면 ${placeOf(this.deps.page.url())})`
    // The page's own limit is longer. It only stops a script that has blocked the page.
    return deadline(this.deps.governor.clock, () => run(timeoutMs + SECOND), timeoutMs, message)
  }
}

/** Names a screen without the numbers of orders, which may stand deeper in its address. */
function placeOf(url: string): string {
  const { hostname, pathname } = addressOf(url)
  const [first, second] = pathname.split('/').filter((part) => part !== '')
  return [hostname || '알 수 없음', first, second].filter((part) => part !== undefined).join('/')
}
