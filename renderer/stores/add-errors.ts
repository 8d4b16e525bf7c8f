import { ST11_STORE_CREATE_PAUSED_MESSAGE } from '../../shared/st11/store-create'

const ALREADY_HERE = '이미 앱에 추가된 스토어입니다.'

/** Messages for the seller, by the backend's error code. */
const STORE_ADD_ERROR_MESSAGES = new Map([
  ['STORE_NOT_FOUND', '스토어를 찾을 수 없습니다.'],
  ['ALREADY_APP_MANAGED', ALREADY_HERE],
  ['STORE_MANAGED_BY_APP', ALREADY_HERE],
  ['MARKET_NOT_SUPPORTED', '스마트스토어·토스쇼핑·11번가만 추가할 수 있습니다.'],
  ['MARKET_ACCOUNT_MISMATCH', '로그인한 계정과 스토어의 마켓 계정이 다릅니다.'],
  ['DUPLICATE_APP_STORE', '같은 마켓 계정으로 이미 추가된 스토어가 있습니다.'],
  ['ST11_STORE_CREATE_PAUSED', ST11_STORE_CREATE_PAUSED_MESSAGE],
])

export const convertErrorMessage = (
  { code, message }: { code: string; message: string },
  /** For errors without a message. */
  fallback: string,
): string => STORE_ADD_ERROR_MESSAGES.get(code) ?? (message || fallback)
