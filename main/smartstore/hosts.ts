/** Where SmartStore lives: its seller center, and the two places where one logs in to it. */
export const CENTER_HOST = 'sell.smartstore.naver.com'
export const ACCOUNTS_HOST = 'accounts.commerce.naver.com'
export const NAVER_ID_HOST = 'nid.naver.com'

/** Cookies on it reach all three. */
export const NAVER_PARENT = 'naver.com'
/** Cookies on it are the center's own. */
export const SMARTSTORE_PARENT = 'smartstore.naver.com'

export const CENTER = `https://${CENTER_HOST}/`
/** The page for orders and deliveries that hidden work begins on. */
export const WORK_PAGE = `${CENTER}o/v3/n/sale/delivery`
/** The same for persons. */
export const ORDERS_PAGE = `${CENTER}#/naverpay/manage/order`
export const LOGIN_PAGE = `https://${ACCOUNTS_HOST}/login?url=${encodeURIComponent(`${CENTER}#/login-callback`)}`

/** Whether a host or a cookie's domain is this one or stands below it. */
export const isWithin = (host: string, parent: string): boolean =>
  host === parent || host.endsWith(`.${parent}`)

export const isNaverPage = (url: string): boolean => {
  const { protocol, hostname } = addressOf(url)
  return protocol === 'https:' && isWithin(hostname, NAVER_PARENT)
}

/** The parts of an address; all empty where the text is none. */
export const addressOf = (url: string): Pick<URL, 'protocol' | 'hostname' | 'pathname'> =>
  URL.canParse(url) ? new URL(url) : { protocol: '', hostname: '', pathname: '' }
