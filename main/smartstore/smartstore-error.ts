import { CodedError } from '../base/errors'

type Code =
  | 'LOGIN_REQUIRED'
  | 'SESSION_NOT_FOUND'
  | 'CHANNEL_NOT_FOUND'
  | 'CHANNEL_RESPONSE'
  | 'LOGIN_CANCELLED'
  | 'LOGIN_FAILED'
  | 'CHANNEL_SWITCH_FAILED'

/** Tells the seller why a SmartStore account or its center can't be used. */
export class SmartstoreError extends CodedError {
  override readonly publicCode = true

  constructor(code: Code = 'LOGIN_REQUIRED', message = '스마트스토어에 먼저 로그인해 주세요.') {
    super(code, message)
  }
}
