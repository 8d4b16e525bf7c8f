const ACCOUNT_WORDS = /비밀번호|인증|아이디|로그인|UNAUTHENTICATED|UNAUTHORIZED|자격증명|credential/i

/** Whether the supplier refused the account, which only the seller can fix. All other failures pass by themselves. */
export const isOwnerclanCredentialError = (message: string | undefined): boolean =>
  ACCOUNT_WORDS.test(message ?? '')
