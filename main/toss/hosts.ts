import { TOSS_CENTER_HOST } from '../../shared/toss/center-host'
import { addressOf } from '../market/center/page-address'

/** The hosts of Toss Shopping: its seller center, and the two APIs that the center's pages use. */
export const CENTER_HOST = TOSS_CENTER_HOST
const API_HOST = 'api-public.toss.im'
const MERCHANT_API_HOST = 'api-merchant.toss.im'

/** The login belongs to this domain, so all three hosts get it. */
export const TOSS_PARENT = 'toss.im'

export const CENTER = `https://${CENTER_HOST}/`
export const LOGIN_PAGE = `${CENTER}login?redirectTo=%2F`
/** The order page that people use. */
export const ORDERS_PAGE = `${CENTER}orders/order-management`

/** By the short names that requests and the contract use for them. */
export const APIS = {
  api: `https://${API_HOST}/api-public`,
  merchant: `https://${MERCHANT_API_HOST}/api-public`,
} as const

export type TossApi = keyof typeof APIS

/** Which of its features the center has switched on for whom. While it can't be read, they count as off. */
export const FEATURE_TOGGLES = `https://static.${TOSS_PARENT}/shopping-seller/featureToggles.json`

/** Tells the APIs which web site is asking. */
export const FRONTEND_SERVICE = { 'x-toss-frontend-service': 'shopping-seller' }

export const isCenterPage = (url: string): boolean => {
  const { protocol, hostname } = addressOf(url)
  return protocol === 'https:' && hostname === CENTER_HOST
}

export const isLoginPage = (url: string): boolean =>
  isCenterPage(url) && addressOf(url).pathname.startsWith('/login')

/** Where returns and exchanges are decided. */
export const CLAIM_PAGES = { RETURN: `${CENTER}claim?type=RETURN`, EXCHANGE: `${CENTER}claim?type=EXCHANGE` }
