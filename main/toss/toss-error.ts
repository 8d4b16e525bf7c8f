import type { FailureClass } from '../../shared/base/failure-class'
import { CodedError } from '../base/errors'

interface TossRefusal {
  /** What Toss tells the seller. It may name a buyer, so it must not be logged. */
  reason: string
  status: number
  /** Toss's own code for the refusal. */
  errorCode?: string
  /** The method and the path, without the query. */
  request?: string
  cls: FailureClass
  recordedDrift?: boolean
}

/** Toss has answered a request, but not with what was asked for. */
export class TossRequestError extends CodedError {
  readonly status: number
  readonly errorCode?: string
  readonly request?: string
  /** The answer's structure has changed, and that is in the log already. */
  readonly recordedDrift?: boolean

  constructor({ reason, status, errorCode, request, cls, recordedDrift }: TossRefusal) {
    super('TOSS_REQUEST', reason, { cls })
    this.status = status
    this.errorCode = errorCode
    this.request = request
    this.recordedDrift = recordedDrift
  }
}

/** The texts of all time-outs begin with what took too long, and contain nothing that may not be logged. */
export const serverSilent = (tooLong: string, cause?: unknown) =>
  new CodedError('TIMEOUT', `${tooLong} — 토스 서버가 응답하지 않음`, { cls: 'upstream', cause })

export const noConnection = (failure: string, cause?: unknown) =>
  new CodedError('CENTER_UNREACHABLE', `토스쇼핑 연결 실패: ${failure}`, { cls: 'network', cause })
