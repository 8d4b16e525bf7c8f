import { recordOf } from '../../shared/base/checks'
import type { CapabilityEndpoint } from '../../shared/diagnostics/capability'
import { fingerprint, mismatches, NO_DATA } from '../../shared/diagnostics/contract-shape'
import { classifyHttpStatus } from '../diagnostics/classify'
import {
  busyReason,
  type FailedVerdict,
  isSuccess,
  type RawAnswer,
  type Verdict,
} from '../market/center/center-answer'
import { LoggedOutError } from '../market/traffic/market-cooldown'
import { TossRequestError } from './toss-error'

/*
 * All answers of Toss come in an envelope: `{ resultType: 'SUCCESS', success }`, or
 * `{ resultType: 'FAIL', error: { errorCode, reason } }`. Nothing here sends a request or keeps anything.
 */

const refusalIn = (data: unknown) => {
  const { resultType, error } = recordOf(data)
  const { errorCode, reason } = recordOf(error)
  return {
    isFailure: resultType === 'FAIL',
    errorCode: typeof errorCode === 'string' ? errorCode : undefined,
    reason: typeof reason === 'string' && reason !== '' ? reason : undefined,
  }
}

export function judgeTossResponse(
  endpoint: Pick<CapabilityEndpoint, 'expect'> | undefined,
  { status, data, parsed = true, length = 0 }: RawAnswer,
): Verdict {
  const failure = (cls: FailedVerdict['cls'], reason: string, expected?: string, shape = data): Verdict => ({
    kind: 'failure',
    cls,
    reason,
    expected: expected?.slice(0, 300),
    shape: parsed ? fingerprint(shape) : NO_DATA,
  })
  const { isFailure, errorCode } = refusalIn(data)
  const cls = classifyHttpStatus(status)
  if (status === 401 || (isFailure && errorCode === '401')) {
    return failure('auth', new LoggedOutError('toss').message)
  }
  if (cls === 'upstream') return failure('upstream', `HTTP ${status}`)
  if (isFailure) return failure('business', ['FAIL', errorCode].join(' ').trim())
  if (cls === 'drift') {
    return failure('drift', `HTTP ${status} 봉투 없음`, '봉투(resultType) 있는 응답')
  }
  if (!isSuccess(status)) return failure('unknown', `HTTP ${status} 봉투 없음`)
  if (!parsed) return failure('drift', `HTTP ${status} 비JSON 본문 ${length}자`, 'JSON 봉투')
  const envelope = recordOf(data)
  if (envelope.resultType !== 'SUCCESS') {
    return failure('drift', 'resultType 없음', "resultType:'SUCCESS'|'FAIL'")
  }
  if (!Object.hasOwn(envelope, 'success')) return failure('drift', 'success 없음', 'success')
  const { success } = envelope
  const failed = mismatches(success, endpoint?.expect ?? {})
  return failed.length === 0
    ? { kind: 'ok' }
    : failure('drift', '기대 구조와 다름', failed.join(', '), success)
}

/**
 * Returns what was asked for, also when its structure has changed: the caller knows whether it can be used. Throws a
 * `TossRequestError` when the answer does not contain it.
 */
export function unwrapTossResponse({ status, data }: RawAnswer, verdict: Verdict, request: string): unknown {
  const { cls = 'unknown', recorded } = verdict.kind === 'failure' ? verdict : {}
  const details = { status, request, cls, recordedDrift: recorded }
  const { isFailure, errorCode, reason } = refusalIn(data)
  if (isFailure || !isSuccess(status)) {
    const otherwise = status === 429 ? busyReason('toss') : `HTTP ${status}`
    throw new TossRequestError(reason ?? otherwise, { ...details, errorCode })
  }
  const envelope = recordOf(data)
  if (envelope.resultType === 'SUCCESS' && Object.hasOwn(envelope, 'success')) return envelope.success
  throw new TossRequestError('토스쇼핑 응답 형식이 변경되었습니다.', details)
}
