import { type Goods, campingGoods, livingGoods } from '../goods'
import { registeredGoods } from '../new-goods'
import { orderEvents } from '../orders/events'
import { OrderBook } from '../orders/order-book'
import { otherTossShop, tossStore, tossStoreToAdd } from '../seed'
import type { Site } from '../server'
import type { Account } from './accounts'
import { Chats, chatRoutes } from './chats'
import { orderActions } from './orders/actions'
import { orderLists } from './orders/lists'
import { ProductExports } from './products/exports'
import { PriceManagement } from './products/prices'
import { ProductBook } from './products/product-book'
import { productRoutes } from './products/routes'
import { Registration } from './registration/routes'
import { PictureStorage } from './registration/storage'
import { Templates } from './registration/templates'

interface Shop {
  merchantId: string
  goods: readonly Goods[]
  /** Number of product orders in the last thirty days. */
  orders: number
  /** Number of products by status. */
  products: Record<string, number>
  /** Whether it got some from the supplier's list lately. */
  registered?: boolean
}

const shops: readonly Shop[] = [
  {
    merchantId: tossStore.toss.merchantId,
    goods: livingGoods,
    orders: 90,
    products: { SELLING: 412, SOLD_OUT: 9, INSPECTING: 3, REJECTED: 1 },
    registered: true,
  },
  {
    merchantId: otherTossShop.merchantId,
    goods: campingGoods,
    orders: 40,
    products: { SELLING: 120, SOLD_OUT: 4 },
  },
  { merchantId: tossStoreToAdd.merchantId, goods: livingGoods, orders: 20, products: { SELLING: 12 } },
]

/** What the sellers charge for each won that a product costs. The backend knows them, too. */
const SHOP_RATES: [number, number, number] = [1.6, 1.5, 1.4]

/** The order numbers of other marketplaces begin elsewhere. */
const FIRST_ORDER = 1_000_000

/** What the shops sell, and what their buyers ask. Shops are named by their merchant ids. */
export function openShops(
  center: Pick<Site, 'event'>,
  { api, merchantApi, files }: { api: Site<Account>; merchantApi: Site<Account>; files: Site },
) {
  const orders = new OrderBook(
    new Map(shops.map(({ merchantId, goods }) => [merchantId, goods])),
    FIRST_ORDER,
  )
  const chats = new Chats(orders)
  const products = new ProductBook()
  for (const { merchantId, goods, ...shop } of shops) {
    orders.addMonth(merchantId, shop.orders)
    chats.addWeek(merchantId)
    products.addGoods(merchantId, goods)
    if (shop.registered) products.addRegistered(merchantId, registeredGoods, SHOP_RATES)
    products.fill(merchantId, shop.products)
  }
  orderLists(api, orders)
  orderActions(api, orders)
  chatRoutes(api, chats)
  productRoutes(api, products)
  const exports = new ProductExports(products)
  exports.routes(api, files)
  orderEvents(center, orders)
  center.event('buyer-asks', {
    title: 'A buyer asks in a chat',
    fields: ['merchantId'],
    run: ({ merchantId }) => chats.ask(merchantId || tossStore.toss.merchantId).roomId,
  })
  const prices = new PriceManagement(products)
  prices.routes(api)
  const storage = new PictureStorage()
  storage.routes(api, files)
  const templates = new Templates()
  templates.routes(api, merchantApi)
  const registration = new Registration({ book: products, storage, templates })
  registration.routes(api)
  return { orders, chats, products, exports, prices, storage, templates, registration }
}
