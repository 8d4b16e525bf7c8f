/** Shown whenever a store is missing from the account that is logged in. */
export const SMARTSTORE_WRONG_ACCOUNT_MESSAGE =
  '이 스마트스토어 로그인 계정에 해당 스토어가 없습니다. 이 스토어를 관리하는 네이버 계정으로 다시 로그인하세요.'
