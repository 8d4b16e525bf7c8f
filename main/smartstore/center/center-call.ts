import text from '../../../in-page/center-request?text'
import type { Script, WebPage } from '../../../platform/shell'
import type { FailureClass } from '../../../shared/base/failure-class'
import { MINUTE } from '../../../shared/base/time'
import { CodedError } from '../../base/errors'
import { pageScript } from '../../base/page-script'
import { classifyHttpStatus } from '../../diagnostics/classify'
import { finishCenter } from '../../diagnostics/contracts'
import { CENTER_UNREACHABLE, deadline } from '../../market/center-deadline'
import { governedScript } from '../../market/governed-page'

const center = pageScript<typeof import('../../../in-page/center-request')>(text)

/** The center refused a request of a script, or the script itself failed: then there is no status. */
export class CenterRequestError extends CodedError {
  constructor(
    readonly status: number,
    /** The center's own reasons; an empty object when it gave none. */
    readonly response: unknown,
    message: string,
  ) {
    super('CENTER_REQUEST', message, { cls: classOf(status, message) })
  }
}

function classOf(status: number, message: string): FailureClass {
  // Whether a path is gone for good is for the contract checks to say.
  if (status === 404 || status === 405 || status === 410) return 'business'
  if (status === 0 && message.includes('JSON 응답 형식 오류')) return 'drift'
  return message === CENTER_UNREACHABLE ? 'network' : classifyHttpStatus(status)
}

interface Outcome<Answer> {
  answer: Answer
  failure?: { message?: string; status?: number; response?: unknown }
}

/** An error loses all but its text on the way out of a page. */
const outcomeOf = <Answer>(script: Script<Answer>): Script<Outcome<Answer>> => `(async () => {
  try {
    return { answer: await ${script} }
  } catch (error) {
    return { failure: { message: error?.message, status: error?.status, response: error?.response } }
  }
})()`

/** How many scripts of each page have not told their end. */
const unfinished = new WeakMap<WebPage, number>()
const count = (page: WebPage, change: number) => unfinished.set(page, (unfinished.get(page) ?? 0) + change)

/** Whether a script that nobody waits for any more may still send requests from the page. */
export const isStillWorking = (page: WebPage): boolean => (unfinished.get(page) ?? 0) > 0

/**
 * Runs a script in a prepared center page. It may send many requests, with `request` of `in-page/center-request`:
 *
 *     const options = await centerCall(page, storeId, productForm.call('readOptions', productNo))
 *
 * Rejects with a `ContractChangedError` when an answer is no longer what we rely on, whatever the script made of it.
 * After the time limit the script still runs on, until the page ends. `failed` stands for a failure that has no text.
 */
export async function centerCall<Answer>(
  page: WebPage,
  storeId: string,
  script: Script<Answer>,
  { limitMs = MINUTE, tooLong = '센터 응답 시간 초과', failed = '센터 요청 실패' } = {},
): Promise<Answer> {
  const { answer, failure } = await governedScript('smartstore', page, () => {
    count(page, 1)
    // The page's own limit comes later: it only frees a page that a script has stuck.
    return deadline(() => page.run(outcomeOf(script), { timeoutMs: limitMs + 1000 }), limitMs, tooLong)
  })
  count(page, -1)
  await finishCenter(page, storeId)
  if (failure === undefined) return answer
  const { status = 0, response = {}, message } = failure
  // The browser's own words for a request that got no answer.
  const text = message === 'Failed to fetch' ? CENTER_UNREACHABLE : message
  throw new CenterRequestError(status, response, text || failed)
}

/** One request of a center page that exchanges JSON. */
export type CenterRequest = (url: string, method?: string, body?: unknown) => Promise<unknown>

export const windowRequest =
  (page: WebPage, storeId: string): CenterRequest =>
  (url, method = 'GET', body) => {
    const sent = body !== undefined && {
      headers: { 'content-type': 'application/json;charset=utf-8' },
      body: JSON.stringify(body),
    }
    return centerCall(page, storeId, center.call('request', url, { method, ...sent }))
  }
