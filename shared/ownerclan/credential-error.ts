const ACCOUNT_WORDS = /비밀번호|인증|아이디|로그인|UNAUTHENTICATED|UNAUTHORIZED|자격증명|credential/i

/**
 * Whether a failure of the supplier's service means a wrong account, which only the seller can put right. Every other
 * one passes by itself.
 */
export const isOwnerclanCredentialError = (message: string | undefined): boolean =>
  ACCOUNT_WORDS.test(message ?? '')
