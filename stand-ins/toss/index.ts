import { json, noContent, Site, type SiteOptions, withCookies } from '../server'
import { loginEvents } from '../login-events'
import { type Account, seededAccounts } from './accounts'
import { centerPages } from './center-pages'
import { callerOf, success } from './envelope'
import {
  API_HOST,
  CENTER,
  CENTER_HOST,
  FILES_HOST,
  MERCHANT_API_HOST,
  STATIC_HOST,
  TOSS_PARENT,
} from './hosts'
import { Sessions } from './sessions'
import { salesRoutes } from './sales'
import { openShops } from './shops'

/** The APIs are on other hosts than the pages that ask them, which browsers allow only with these headers. */
const headers = {
  'access-control-allow-origin': CENTER,
  'access-control-allow-credentials': 'true',
}
const permission = {
  'access-control-allow-methods': 'GET, POST, PUT',
  'access-control-allow-headers': 'content-type, x-merchant-id, x-merchant-user-id, x-toss-frontend-service',
}

/**
 * The Toss seller center with its two APIs. A failure can be limited to an account by its e-mail, or to a shop:
 *
 *     const { center, api, merchantApi, account, pages, orders, chats, logIn } = standInToss()
 *     api.fail('GET /api-public/v3/shopping-chat/rooms', { status: 429, who: { merchantId: '410027' } })
 *     api.fail('* /*', { status: 403, body: 'error code: 1015', headers: NO_CORS })
 *     account(hanaToss.email).shops.pop()             // the account loses a shop
 *     account(hanaToss.email).mode = 'identity-check' // at the next logins
 *     pages.loggedOutBy = 'script'
 *     orders.addPaid('410027')
 *     orders.find('410027', productOrderNo)!.trouble = 'without-effect' // see `Trouble`
 *     chats.ask('410027')
 *     products.byCode('410027', 'QV_WR00001')[0]!.isFrozen = true
 */
export function standInToss() {
  const accounts = seededAccounts()
  const sessions = new Sessions()
  const options: SiteOptions<Account> = {
    session: sessions.accountOf,
    who: ({ session, headers }) => ({ account: session?.email, merchantId: headers['x-merchant-id'] }),
  }
  const center = new Site(CENTER_HOST, options)
  const api = new Site(API_HOST, { ...options, headers })
  const merchantApi = new Site(MERCHANT_API_HOST, { ...options, headers })
  for (const site of [api, merchantApi])
    site.on('OPTIONS /*', () => ({ ...noContent(), headers: permission }))
  const { pages, identity } = centerPages(center, accounts, sessions)

  merchantApi.on('GET /api-public/v3/shopping-merchant/my-info-result', (call) => {
    const { userId, shops } = callerOf(call)
    return success({ merchantUser: { id: userId }, merchantMappingInfo: shops })
  })
  api.on('GET /api-public/v1/shopping-center/news', (call) => {
    callerOf(call)
    return withCookies(success({ count: 0 }), sessions.renewed(call))
  })

  const files = new Site(FILES_HOST)
  const shops = openShops(center, { api, merchantApi, files })
  const { orders, prices } = shops
  salesRoutes(merchantApi, orders)
  const assets = new Site(STATIC_HOST)
  assets.on('GET /shopping-seller/featureToggles.json', ({ cookies }) =>
    Object.keys(cookies).length === 0
      ? json({ pricePreauth: { merchantIds: prices.admitted } })
      : json({}, 400),
  )

  const account = loginEvents(center, {
    accounts,
    name: 'email',
    modes: ['ok', 'identity-check', 'wrong-password'],
    logOut: (known) => sessions.logOut(known),
  })
  return {
    sites: [center, api, merchantApi, identity, files, assets],
    center,
    api,
    merchantApi,
    pages,
    /** By merchant id. */
    ...shops,
    files,
    assets,
    account,
    /** The login ends at Toss. */
    logOut: (email: string) => sessions.logOut(account(email)),
    isLoggedIn: (email: string) => sessions.has(account(email)),
    /** Returns the cookie of a login, for tests that do not go through the login page. */
    logIn: (email: string) => {
      const [pair = ''] = sessions.logIn(account(email)).split(';')
      const [name = '', value = ''] = pair.split('=')
      return { name, value, domain: TOSS_PARENT }
    },
  }
}

/** For a failure whose answer the center's pages may not read: they only see that the connection has failed. */
export const NO_CORS = { 'access-control-allow-origin': 'null' }
