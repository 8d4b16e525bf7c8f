import type { OwnerclanSyncState } from '../orders/snapshot'

const ACCOUNT_WORDS = /비밀번호|인증|아이디|로그인|UNAUTHENTICATED|UNAUTHORIZED|자격증명|credential/i

/** Whether the supplier refused the account, which only the seller can fix. All other failures pass by themselves. */
export const isOwnerclanCredentialError = (message: string | undefined): boolean =>
  ACCOUNT_WORDS.test(message ?? '')

export interface AccountFault {
  message: string
  /** None was ever entered. */
  isMissing?: true
}

/** What only the seller can fix about a store's account at the supplier, as its last collection has found it. */
export function accountFaultOf({ state, message = '' }: OwnerclanSyncState): AccountFault | undefined {
  if (state === 'no-credential') return { message: message || '오너클랜 접속정보 없음', isMissing: true }
  return state === 'error' && isOwnerclanCredentialError(message) ? { message } : undefined
}
