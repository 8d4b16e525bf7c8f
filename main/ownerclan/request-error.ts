import type { FailureClass } from '../../shared/base/failure-class'
import { isOwnerclanCredentialError } from '../../shared/ownerclan/credential-error'
import { CodedError } from '../base/errors'

export const LOGIN_MESSAGE =
  '오너클랜 로그인 실패 — 스토어 설정의 ‘오너클랜 계정’에서 오너클랜 아이디·비밀번호를 확인하세요.'

interface RequestErrorOptions {
  /** `auth`: the account is wrong. `network`, `upstream`: the service could not be reached or has a fault. */
  cls?: FailureClass
  cause?: unknown
  /** The token was refused, or the account with HTTP 401. */
  tokenError?: boolean
  /** The supplier has certainly not done what was asked. */
  definitelyRejected?: boolean
  /** Its turn came when it was no longer wanted, so it was not sent. */
  unsent?: boolean
  rateLimited?: boolean
  /** The account may log in, but not read items until it is registered under our partner. */
  accessDenied?: boolean
  /** The end of the message, where the supplier wrote it. It may quote what we sent. */
  told?: string
}

/** A request to the supplier failed. */
export class OcRequestError extends CodedError {
  readonly tokenError: boolean
  readonly definitelyRejected: boolean
  readonly unsent: boolean
  readonly rateLimited: boolean
  readonly accessDenied: boolean
  readonly told: string

  constructor(message: string, options: RequestErrorOptions = {}) {
    super('OC_REQUEST', message, options)
    this.tokenError = options.tokenError ?? false
    this.definitelyRejected = options.definitelyRejected ?? false
    this.unsent = options.unsent ?? false
    this.rateLimited = options.rateLimited ?? false
    this.accessDenied = options.accessDenied ?? false
    this.told = options.told ?? ''
  }
}

/**
 * Whether a failure means that the account is wrong. The message alone does not tell: it is the same when a login
 * found no connection.
 */
export function isAccountFailure(error: unknown): error is Error {
  if (!(error instanceof Error) || !isOwnerclanCredentialError(error.message)) return false
  const cls = error instanceof CodedError ? error.cls : undefined
  return cls === undefined || cls === 'auth' || cls === 'business'
}
