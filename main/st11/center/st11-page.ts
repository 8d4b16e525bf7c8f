import text from '../../../in-page/st11-request?text'
import type { St11File } from '../../../in-page/st11-request'
import type { WebPage } from '../../../platform/shell'
import { MINUTE, SECOND } from '../../../shared/base/time'
import { CodedError } from '../../base/errors'
import { pageScript } from '../../base/page-script'
import type { AnswerGuard } from '../../market/center/answer-guard'
import { askTwice } from '../../market/center/ask-twice'
import { isSuccess } from '../../market/center/center-answer'
import { deadline } from '../../market/center/center-deadline'
import { LoginStatusError } from '../../market/center/center-work'
import { governedScript } from '../../market/traffic/governed-page'
import type { MarketGovernor } from '../../market/traffic/market-governor'
import { isSt11Address } from '../hosts'
import { LOGIN_SELLER } from '../accounts/account-check'
import {
  classifySt11Seller,
  isSt11TwoFactorPage,
  ST11_TWO_FACTOR_MESSAGE,
  St11BlockError,
  st11JsonResult,
  St11RequestError,
} from '../session-response'
import type { St11Store } from '../accounts/st11-accounts'

const script = pageScript<typeof import('../../../in-page/st11-request')>(text)

/** At most one of `body`, `form` and `file`. */
export interface St11CallInit {
  /** POST with a body, a form or a file, otherwise GET. */
  method?: string
  headers?: Record<string, string>
  /** Sent as JSON. */
  body?: unknown
  /** Missing values are left out; all others are sent, also empty ones. */
  form?: Readonly<Record<string, string | number | boolean | null | undefined>>
  file?: St11File
  /** Returns the answer's text even if it is JSON. */
  as?: 'text'
  timeoutMs?: number
  /** Called right before the request leaves. When it was not, nothing was sent. */
  leaving?: () => void
}

interface St11PageDeps {
  governor: MarketGovernor
  guard: AnswerGuard
  page: WebPage
  store: St11Store
  /** Names the work in messages. */
  label: string
  /** The office asks for a second factor instead of answering. */
  twoFactorMet: () => void
  /** The account may no longer be logged in as the store's seller. */
  inDoubt: () => void
}

/** A hidden page of the seller office that works for one store. `CenterWork` makes it, and ends it. */
export class St11Page {
  constructor(private readonly deps: St11PageDeps) {}

  get store(): St11Store {
    return this.deps.store
  }

  /**
   * Call it after reading what is kept about the store, and before registering products. The account's session is also that
   * of the windows in which a person works, who may have logged in as another seller there. The office then answers for
   * that one. Rejects with a `LoginStatusError`.
   */
  async assertOwnSeller() {
    const { store, inDoubt } = this.deps
    const { state, message } = await askTwice(() => this.call(LOGIN_SELLER)).then(
      (data) => classifySt11Seller(200, data, store.sellerNo),
      (error: unknown) => {
        if (error instanceof St11RequestError) return classifySt11Seller(error.status, undefined)
        throw error
      },
    )
    if (state === 'logged-in') return
    inDoubt()
    throw new LoginStatusError('st11', state, message)
  }

  /**
   * Sends a request to one of the hosts of 11번가, and returns the JSON of its answer:
   *
   *     const { orderingLogistics } = recordOf(await page.call(listUrl))
   *     const rows = parseLegacyJson(await page.call(productListUrl({ limit: 500 }), { as: 'text' }))
   *     await page.call(`${OFFICE}/escrow/…`, { form: { data: JSON.stringify(rows) } })
   *
   * The result is a text where the answer is no JSON and the manifest says that we check it ourselves (`mainChecked`),
   * and undefined for an empty answer where that is normal. Requests that change something are sent once, never again.
   * Several calls may run at a time.
   *
   * Rejects with a `St11RequestError` when 11번가 refuses, and with a `St11BlockError` when it blocks us. Every error has
   * its failure class in `cls`; after a time-out or a lost connection (`upstream`, `network`) a change may have been made
   * if the request was `leaving`.
   */
  call(url: string, init: St11CallInit & { as: 'text' }): Promise<string>
  call(url: string, init?: St11CallInit): Promise<unknown>
  async call(url: string, init: St11CallInit = {}): Promise<unknown> {
    const { governor, guard, store, twoFactorMet } = this.deps
    const request = requestOf(url, init)
    const answer = await this.#send(url, request, init)
    const { status, data } = answer
    const block = governor.observe('st11', status, typeof data === 'string' ? data : '')
    if (block) throw new St11BlockError(block)
    // Before the guard, which would take the page for a change of the center.
    if (isSt11TwoFactorPage(data)) {
      twoFactorMet()
      throw new CodedError('ST11_TWO_FACTOR', ST11_TWO_FACTOR_MESSAGE, { cls: 'auth' })
    }
    const { hostname, pathname, search } = new URL(url)
    const { method } = request
    const [host = ''] = hostname.split('.')
    const verdict = guard.check({ method, host, path: pathname + search }, answer, store.storeId)
    if (verdict.kind === 'empty') return undefined
    const name = `${method} ${pathname}`
    if (init.as !== 'text') return st11JsonResult(answer, verdict, name)
    if (isSuccess(status)) return data
    const cls = verdict.kind === 'failure' ? verdict.cls : 'unknown'
    throw new St11RequestError(`HTTP ${status}`, { status, request: name, cls })
  }

  async #send(
    url: string,
    request: ReturnType<typeof requestOf>,
    { timeoutMs: limitMs = MINUTE, leaving }: St11CallInit,
  ) {
    const { governor, page, label } = this.deps
    const sendOnce = request.method !== 'GET'
    const tooLong = `11번가 ${label} 응답 시간 초과`
    // The page's own limit is longer. It only stops a script that has blocked the page.
    const run = () => page.run(script.call('send', url, request), { timeoutMs: limitMs + SECOND, sendOnce })
    const answer = await governedScript(
      governor,
      'st11',
      page,
      () => deadline(governor.clock, run, limitMs, tooLong),
      leaving,
    )
    if (!('failure' in answer)) return answer
    throw new CodedError('ST11_UNREACHABLE', `11번가 연결 실패: ${answer.failure}`, { cls: 'network' })
  }
}

function requestOf(url: string, { method, headers, body, form, file, as }: St11CallInit) {
  if (!isSt11Address(url)) {
    const host = URL.canParse(url) ? new URL(url).hostname : url
    throw new Error(`허용되지 않은 11번가 API 호스트입니다: ${host}`)
  }
  const [type, content] =
    body !== undefined
      ? ['application/json', JSON.stringify(body)]
      : form !== undefined
        ? ['application/x-www-form-urlencoded', encoded(form)]
        : []
  if (file !== undefined && content !== undefined) {
    throw new Error('file은 body 또는 form과 동시에 지정할 수 없습니다.')
  }
  return {
    method: method ?? (content === undefined && file === undefined ? 'GET' : 'POST'),
    headers: { ...headers, ...(type !== undefined && { 'content-type': type }) },
    body: content,
    file,
    asText: as === 'text',
  }
}

const encoded = (form: NonNullable<St11CallInit['form']>): string =>
  new URLSearchParams(
    Object.entries(form).flatMap(([name, value]) =>
      value === undefined || value === null ? [] : [[name, String(value)]],
    ),
  ).toString()
