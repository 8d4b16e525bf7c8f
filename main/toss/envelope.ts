import { isRecord, recordOf } from '../../shared/base/checks'
import type { FailureClass } from '../../shared/base/failure-class'
import { jsonIn } from '../../shared/base/json'
import { type Expectation, fingerprint, mismatches } from '../../shared/diagnostics/contract-shape'

/** An answer of a Toss API as it came. */
export interface TossReply {
  status: number
  text: string
}

/** How an answer differs from what we rely on, without any of its values. */
export interface TossDrift {
  reason: string
  expected: string
  shape: string
}

/** `payload` is set unless there is a `failure`. It may come with a drift: the caller decides whether it can be used. */
export interface TossVerdict {
  payload?: unknown
  failure?: { cls: FailureClass; reason: string; errorCode?: string }
  drift?: TossDrift
}

const TOSS_429_REASON = '토스쇼핑 요청이 많아 잠시 거절되었습니다. 잠시 후 다시 시도하세요. (HTTP 429)'
const CHANGED = '토스쇼핑 응답 형식이 변경되었습니다.'

/**
 * Opens the envelope in which every answer comes: `{ resultType: 'SUCCESS', success }`, or
 * `{ resultType: 'FAIL', error: { errorCode, reason } }`.
 */
export function judgeTossResponse({ status, text }: TossReply, expect: Expectation = {}): TossVerdict {
  const json = jsonIn(text)
  const body = recordOf(json)
  const error = body.resultType === 'FAIL' ? recordOf(body.error) : undefined
  const errorCode = typeof error?.errorCode === 'string' ? error.errorCode : undefined
  const told = typeof error?.reason === 'string' ? error.reason : undefined
  const isGood = status >= 200 && status < 300

  const failure = (cls: FailureClass): TossVerdict => {
    const otherwise = status === 429 ? TOSS_429_REASON : `HTTP ${status}`
    return { failure: { cls, reason: told || otherwise, errorCode } }
  }
  const drift = (reason: string, expected: string): TossVerdict => ({
    failure: { cls: 'drift', reason: isGood ? CHANGED : `HTTP ${status}` },
    drift: { reason, expected, shape: json === undefined ? 'non-json' : fingerprint(json) },
  })

  if (status === 401 || errorCode === '401') return failure('auth')
  if (status === 429 || status >= 500) return failure('upstream')
  if (error !== undefined) return failure('business')
  if ([404, 405, 410].includes(status)) {
    return drift(`HTTP ${status} 봉투 없음`, '봉투(resultType) 있는 응답')
  }
  if (!isGood) return failure('unknown')
  if (json === undefined) return drift(`HTTP ${status} 비JSON 본문 ${text.length}자`, 'JSON 봉투')
  if (body.resultType !== 'SUCCESS') return drift('resultType 없음', "resultType:'SUCCESS'|'FAIL'")
  if (!Object.hasOwn(body, 'success')) return drift('success 없음', 'success')

  const payload = body.success
  const missing = mismatches(payload, expect)
  if (missing.length === 0) return { payload }
  const expected = missing.join(', ')
  return { payload, drift: { reason: '기대 구조와 다름', expected, shape: fingerprint(payload) } }
}

/** A page that blocks us is no JSON. Only its text tells a block from a refusal. */
export const blockTextOf = ({ status, text }: TossReply): string | undefined =>
  (status === 403 || status === 429) && !isRecord(jsonIn(text)) ? text : undefined
