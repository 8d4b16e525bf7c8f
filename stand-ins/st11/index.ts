import { livingGoods, homeGoods } from '../goods'
import { orderEvents } from '../orders/events'
import { OrderBook } from '../orders/order-book'
import { hanaSt11, saeromSt11 } from '../seed'
import { noContent, Site } from '../server'
import { loginEvents } from '../login-events'
import { seededAccounts } from './accounts'
import { addressBookRoutes } from './address-book'
import { APIS_HOST, FILE_HOST, LOGIN_HOST, OFFICE, OFFICE_HOST, ST11_PARENT } from './hosts'
import { exportRoutes } from './exports'
import { loginRoutes } from './login'
import { executions, orderActions, orderLists } from './orders'
import { ProductDetails } from './product-details'
import { productPages } from './product-pages'
import { productRoutes, seededProducts } from './products'
import { Registrations } from './registrations'
import { Sessions, type Visitor } from './sessions'

/**
 * 11번가 for sellers: its login, the data of the seller office, and the office itself. A failure can be limited to an
 * account by its login name:
 *
 *     const { login, apis, office, account, logIn, sessions, products } = standInSt11()
 *     office.fail('GET /product/SellProductAjaxAction.tmall', { status: 429, who: { account: 'hanamarket11' } })
 *     account('hanamarket11').mode = 'two-factor'               // from its next login on
 *     sessions.demandTwoFactor(account('hanamarket11'))         // in the middle of its work
 *     sessions.logOut(account('hanamarket11'))                  // the login is lost
 */
export function standInSt11() {
  const accounts = seededAccounts()
  const sessions = new Sessions()
  const site = (host: string, headers?: Record<string, string>) =>
    new Site<Visitor>(host, {
      session: sessions.visitor,
      headers,
      who: ({ session }) => ({ account: session?.account.loginId }),
    })
  const login = site(LOGIN_HOST)
  const office = site(OFFICE_HOST)
  // The office's pages ask this host too, which browsers allow only with these headers.
  const apis = site(APIS_HOST, {
    'access-control-allow-origin': OFFICE,
    'access-control-allow-credentials': 'true',
  })
  apis.on('OPTIONS /*', () => ({
    ...noContent(),
    headers: {
      'access-control-allow-methods': 'GET, POST, PUT',
      'access-control-allow-headers': 'content-type',
    },
  }))

  const loginForm = loginRoutes({ login, apis, office }, accounts, sessions)
  const products = seededProducts()
  const sendCloseTemplates = addressBookRoutes({ apis, office })
  const details = new ProductDetails({
    goods: [...livingGoods, ...homeGoods],
    templates: sendCloseTemplates,
  })
  productRoutes(office, products, details.isShown)
  productPages({ office, apis }, products, details)
  const registrations = new Registrations({ products, details, templates: sendCloseTemplates })
  registrations.routes({ office, apis })
  const files = new Site<Visitor>(FILE_HOST)
  exportRoutes({ apis, files }, products)

  // The numbers of the orders begin where no other marketplace's do.
  const orders = new OrderBook(
    new Map([
      [hanaSt11.sellerNo, livingGoods],
      [saeromSt11.sellerNo, homeGoods],
    ]),
    2_000_000,
  )
  orders.addMonth(hanaSt11.sellerNo, 90)
  orders.addMonth(saeromSt11.sellerNo, 20)
  orderLists({ office, apis }, orders)
  orderActions(office, orders)
  orderEvents(office, orders)

  const account = loginEvents(login, {
    accounts,
    name: 'loginId',
    modes: ['ok', 'two-factor', 'wrong-password'],
    logOut: (known) => sessions.logOut(known),
  })
  login.event('two-factor', {
    title: 'The office asks a login for its second factor',
    fields: ['loginId'],
    run: ({ loginId = '' }) => sessions.demandTwoFactor(account(loginId)),
  })

  return {
    sites: [login, apis, office, files],
    login,
    apis,
    office,
    files,
    /** Set `delayMs` to let the login form appear late. */
    loginForm,
    account,
    sessions,
    sendCloseTemplates,
    /** By seller number. */
    products,
    /** The whole products behind them. */
    details,
    /** Files of new products, and what the office says about them. */
    registrations,
    /** By seller number, too. */
    orders,
    executions: (orderNo: string) => executions(office, orderNo),
    /** Returns the cookie of a login, for tests that do not go through the login page. */
    logIn: (loginId: string) => ({ ...sessions.begin(account(loginId)), domain: ST11_PARENT }),
  }
}
