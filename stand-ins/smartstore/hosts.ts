export const CENTER_HOST = 'sell.smartstore.naver.com'
export const ACCOUNTS_HOST = 'accounts.commerce.naver.com'
export const NAVER_ID_HOST = 'nid.naver.com'

/** Cookies of this domain are sent to all three hosts. */
export const NAVER_PARENT = 'naver.com'
export const SMARTSTORE_PARENT = 'smartstore.naver.com'

export const CENTER = `https://${CENTER_HOST}`
export const LOGIN_CALLBACK = `${CENTER}/#/login-callback`
export const LOGIN_PAGE = `https://${ACCOUNTS_HOST}/login?url=${encodeURIComponent(LOGIN_CALLBACK)}`
