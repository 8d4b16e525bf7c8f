/** Shown whenever a store is missing from the account that is logged in. */
export const SMARTSTORE_WRONG_ACCOUNT_MESSAGE =
  '이 스마트스토어 로그인 계정에 해당 스토어가 없습니다. 이 스토어를 관리하는 네이버 계정으로 다시 로그인하세요.'

/** The center lets the account in, but not to its dashboard, without which we can't work there. */
export const SMARTSTORE_NO_RIGHT_MESSAGE =
  '이 계정에는 스마트스토어센터를 쓸 권한이 모자랍니다. 주 계정으로 로그인하거나, 주 계정의 매니저 관리에서 이 계정의 권한을 늘려 주세요.'
