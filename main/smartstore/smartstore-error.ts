import { CodedError } from '../base/errors'

type Code =
  | 'LOGIN_REQUIRED'
  | 'SESSION_NOT_FOUND'
  | 'CHANNEL_NOT_FOUND'
  | 'CHANNEL_RESPONSE'
  | 'LOGIN_CANCELLED'
  | 'LOGIN_FAILED'
  | 'CHANNEL_SWITCH_FAILED'

/** Why a SmartStore account or its center cannot be used, for the seller to read. */
export class SmartstoreError extends CodedError {
  override readonly publicCode = true

  constructor(code: Code = 'LOGIN_REQUIRED', message = '스마트스토어에 먼저 로그인해 주세요.') {
    super(code, message)
  }
}

/** Everybody who finds a login without the wanted store says so; some tell the case by this text. */
export const SMARTSTORE_WRONG_ACCOUNT_MESSAGE =
  '이 스마트스토어 로그인 계정에 해당 스토어가 없습니다. 이 스토어를 관리하는 네이버 계정으로 다시 로그인하세요.'
