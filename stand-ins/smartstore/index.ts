import { registeredGoods } from '../new-goods'
import { stores } from '../seed'
import { Site } from '../server'
import { loginEvents } from '../login-events'
import { seededAccounts } from './accounts'
import { addressBook } from './address-book'
import { centerLogin } from './center-login'
import { commerceLogin } from './commerce-login'
import { Protection } from './demands'
import { CENTER_HOST, NAVER_PARENT } from './hosts'
import { Questions } from './inquiries/question'
import { inquiryRoutes } from './inquiries/routes'
import { naverLogin } from './naver-login'
import { executions, orderActions } from './orders/actions'
import { dashboardRoutes } from './orders/dashboards'
import { orderEvents } from '../orders/events'
import { orderLists, otherQueries } from './orders/lists'
import { OrderBook } from '../orders/order-book'
import { productRoutes } from './products'
import { BulkChanges } from './products/bulk'
import { ProductExports } from './products/export'
import { ProductBook } from './products/product-book'
import { BulkRegistrations } from './products/registration'
import { salesRoutes } from './sales'
import { Sessions, type Visitor } from './sessions'
import { type Shop, shops as seededShops } from './shops'
import { Sources } from './sources'

/**
 * The SmartStore seller center with its two ways to log in. A failure can be limited to an account by its Naver ID, or
 * to the store that is selected in a session:
 *
 *     const { center, account, sources, orders, products, bulkChanges, pages, protection, loginEndsDuring,
 *       executions } = standInSmartstore()
 *     center.fail('GET /api/login/channels', { status: 500, who: { account: 'hana_market' } })
 *     center.fail('POST /o/v3/graphql placeOrderSeller', { status: 429, who: { channel: 'ncp_hana_02' } })
 *     center.fail('POST /o/sale/delivery/dispatch2', { carriedOut: true, ending: 'silence' })
 *     account('hana_market').channels.pop()                              // the account loses a store
 *     sources.change('common', (text) => text.replace('V2ApiRoute', '')) // the center has changed
 *     orders.addMonth('ncp_hana_01', 5000)                               // a large shop
 *     orders.find('ncp_hana_01', productOrderNo)!.trouble = 'refused'     // see `Trouble`
 *     products.byCode('ncp_hana_01', 'QV_W1A2B3C')                        // see `CenterProduct`
 *     bulkChanges.jobMs = Infinity                                        // a bulk change never ends
 *     productExports.jobMs = Infinity                                     // nor does the export of products
 *     registrations.statuses.set('QV_W1A2B3C', 'SUSPENSION')              // the center stops it at once
 *     protection.limit = { calls: 2, withinMs: 500 }                      // whoever is faster gets a 429
 *     pages.ownRequests = 25                                              // of the delivery page itself
 *     loginEndsDuring('hana_market', 'POST /o/v3/oa/delivery/refund')
 *     expect(executions(productOrderNo).dispatched).toBe(1)
 *
 * `mostOrders`: with how many of the last month each shop begins. `more`: further shops of the first account.
 */
export function standInSmartstore({
  mostOrders = Infinity,
  more = [],
}: {
  mostOrders?: number
  more?: readonly Shop[]
} = {}) {
  const accounts = seededAccounts(more.map(({ accountId }) => accountId))
  const shops = [...seededShops, ...more]
  const sessions = new Sessions()
  const sources = new Sources()
  const protection = new Protection()
  const center = new Site<Visitor>(CENTER_HOST, {
    session: sessions.visitor,
    admit: protection.admit,
    who: ({ session }) => ({
      account: (session?.center?.account ?? session?.account)?.naverId,
      channel: session?.center?.channel?.accountId,
      session: session?.center?.id,
    }),
  })
  const pages = centerLogin(center, sessions, sources)
  addressBook(center, accounts)

  const orders = new OrderBook(new Map(shops.map(({ accountId, goods }) => [accountId, goods])))
  const questions = new Questions(orders)
  for (const shop of shops) {
    orders.addMonth(shop.accountId, Math.min(shop.orders, mostOrders))
    questions.addMonth(shop.accountId)
  }
  orderLists(center, orders)
  orderActions(center, orders)
  otherQueries(center)
  const products = new ProductBook(accounts.flatMap(({ channels }) => channels))
  products.addRegistered(stores[0].naverAccountId, registeredGoods)
  for (const shop of shops) {
    products.addGoods(shop.accountId, shop.goods)
    products.fill(shop.accountId, shop.products)
  }
  const bulkChanges = new BulkChanges(products)
  const productExports = new ProductExports(products)
  const registrations = new BulkRegistrations(products)
  productRoutes(center, products, bulkChanges, productExports, registrations)
  dashboardRoutes(center, orders, products)
  inquiryRoutes(center, questions)
  salesRoutes(center, orders, products)
  orderEvents(center, orders)

  const account = loginEvents(center, {
    accounts,
    name: 'naverId',
    modes: ['ok', 'two-factor', 'captcha', 'wrong-password'],
    logOut: (known) => sessions.logOut(known),
  })

  const loginEndsDuring = (naverId: string, route: string) => {
    const before = () => sessions.logOut(account(naverId))
    center.fail(route, { times: 1, who: { account: naverId }, before })
  }
  center.event('login-ends-during', {
    title: 'A login ends right before its next call of a route, such as POST /o/v3/oa/delivery/refund',
    fields: ['naverId', 'route'],
    run: ({ naverId = '', route = '' }) => loginEndsDuring(naverId, route),
  })
  center.event('center-session-ends', {
    title: 'The center forgets its sessions; the browser stays logged in',
    fields: ['naverId'],
    run: ({ naverId = '' }) => sessions.endCenterSessions(account(naverId)),
  })
  center.event('buyer-asks', {
    title: 'A buyer asks (kind: product or customer)',
    fields: ['accountId', 'kind'],
    run: ({ accountId, kind }) =>
      questions.ask(accountId || orders.accountIds[0] || '', kind === 'product' ? kind : 'customer').title,
  })

  let unblock = () => {}
  center.event('center-blocks', {
    title: 'The center blocks us (status 429, or 403 for long)',
    fields: ['status'],
    run: ({ status }) => {
      unblock()
      unblock = center.fail(
        '* /*',
        status === '403' ? { status: 403, body: 'error code: 1015' } : { status: 429 },
      )
    },
  })
  center.event('center-unblocks', { title: 'The center stops blocking us', run: () => unblock() })

  return {
    sites: [center, commerceLogin(accounts, sessions), naverLogin(accounts, sessions)],
    center,
    account,
    /** Returns the cookie of a login, for tests that do not go through the login page. */
    logIn: (naverId: string) => {
      const [pair = ''] = sessions.logInAccount(account(naverId)).split(';')
      const [name = '', value = ''] = pair.split('=')
      return { name, value, domain: NAVER_PARENT }
    },
    isLoggedIn: (naverId: string) => sessions.has(account(naverId)),
    /** The login ends in the middle of the work, right before the account's next call of this route. */
    loginEndsDuring,
    sources,
    pages,
    protection,
    orders,
    products,
    bulkChanges,
    productExports,
    registrations,
    questions,
    executions: (productOrderNo: string) => executions(center, productOrderNo),
  }
}
