import { type Goods, campingGoods, livingGoods } from '../goods'
import { orderEvents } from '../orders/events'
import { OrderBook } from '../orders/order-book'
import { otherTossShop, tossStore, tossStoreToAdd } from '../seed'
import type { Site } from '../server'
import type { Account } from './accounts'
import { Chats, chatRoutes } from './chats'
import { shopOf, success } from './envelope'
import { orderActions } from './orders/actions'
import { orderLists } from './orders/lists'

interface Shop {
  merchantId: string
  goods: readonly Goods[]
  /** Number of product orders in the last thirty days. */
  orders: number
  /** Number of products by status. */
  products: Record<string, number>
}

const shops: readonly Shop[] = [
  {
    merchantId: tossStore.toss.merchantId,
    goods: livingGoods,
    orders: 90,
    products: { SELLING: 412, SOLD_OUT: 9, INSPECTING: 3, REJECTED: 1 },
  },
  {
    merchantId: otherTossShop.merchantId,
    goods: campingGoods,
    orders: 40,
    products: { SELLING: 120, SOLD_OUT: 4 },
  },
  { merchantId: tossStoreToAdd.merchantId, goods: livingGoods, orders: 20, products: { SELLING: 12 } },
]

/** The order numbers of other marketplaces begin elsewhere. */
const FIRST_ORDER = 1_000_000

/** What the shops sell, and what their buyers ask. Shops are named by their merchant ids. */
export function openShops(center: Pick<Site, 'event'>, api: Site<Account>) {
  const orders = new OrderBook(
    new Map(shops.map(({ merchantId, goods }) => [merchantId, goods])),
    FIRST_ORDER,
  )
  const chats = new Chats(orders)
  for (const shop of shops) {
    orders.addMonth(shop.merchantId, shop.orders)
    chats.addWeek(shop.merchantId)
  }
  orderLists(api, orders)
  orderActions(api, orders)
  chatRoutes(api, chats)
  api.on('GET /api-public/v2/shopping-internal/product-items/grouped-by-products', (call) => {
    const { merchantId } = shopOf(call)
    const { products = {} } = shops.find((shop) => shop.merchantId === String(merchantId)) ?? {}
    const { itemStatuses } = call.query
    const counts = itemStatuses === undefined ? Object.values(products) : [products[itemStatuses] ?? 0]
    return success({ items: [], paging: { totalCount: counts.reduce((sum, count) => sum + count, 0) } })
  })
  orderEvents(center, orders)
  center.event('buyer-asks', {
    title: 'A buyer asks in a chat',
    fields: ['merchantId'],
    run: ({ merchantId }) => chats.ask(merchantId || tossStore.toss.merchantId).roomId,
  })
  return { orders, chats }
}
