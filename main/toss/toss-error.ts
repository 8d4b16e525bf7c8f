import { CodedError } from '../base/errors'
import { MarketRequestError } from '../market/center/center-answer'

/** Toss has refused a request. Its message is for the seller: it may name a buyer, so it must not be logged. */
export class TossRequestError extends MarketRequestError {
  override readonly market = 'toss'
}

/** Toss says that nobody is logged in, with the status 401 or in the envelope of a success. */
export const isLoggedOutAnswer = (error: unknown): boolean =>
  error instanceof TossRequestError && error.cls === 'auth'

/** `tooLong` says what took too long. Messages with this code contain nothing that may not be logged. */
export const serverSilent = (tooLong: string, cause?: unknown) =>
  new CodedError('TIMEOUT', `${tooLong} — 토스 서버가 응답하지 않음`, { cls: 'upstream', cause })

export const noConnection = (failure: string, cause?: unknown) =>
  new CodedError('CENTER_UNREACHABLE', `토스쇼핑 연결 실패: ${failure}`, { cls: 'network', cause })
