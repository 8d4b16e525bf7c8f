import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import type { Clock } from '../base/clock'
import type { HttpClient } from '../base/http-client'
import type { MarketOrders, ProductNumbersCache } from '../market/market-orders'
import type { MarketSessionApi } from '../market/market-session'
import { type MarketProducts, unbuiltProducts } from '../market/products/market-products'
import { SoldHistories } from '../market/sold-history'
import { StoreOrders } from '../market/store-orders'
import { St11OrderCenter } from './actions/st11-order-center'
import type { openSt11Center } from './center/st11-center'
import { OrderRefs } from './collection/order-refs'
import { St11Orders } from './collection/st11-orders'
import { st11Scan } from './products/catalog-scan'
import { st11Deletion } from './products/deletion'

interface St11ShopDeps {
  clock: Clock
  http: Pick<HttpClient, 'download'>
  center: ReturnType<typeof openSt11Center>
  session: Pick<MarketSessionApi, 'openInCenter'>
  /** `st11-sold-history` in the data folder. */
  soldFolder: string
  productNumbers: ProductNumbersCache
  getOrdersSnapshot: () => Pick<OrdersSnapshot, 'orders'>
}

export interface St11Shop {
  orders: MarketOrders
  orderCenter: St11OrderCenter
  products: MarketProducts
}

/** What the seller sells on 11번가: the orders, what is done with them, and the products. */
export function openSt11Shop({
  clock,
  http,
  center,
  session,
  soldFolder,
  productNumbers,
  getOrdersSnapshot,
}: St11ShopDeps): St11Shop {
  const refs = new OrderRefs()
  const sold = new SoldHistories({ clock, folder: soldFolder })
  return {
    orders: new StoreOrders({
      clock,
      center: center.orders,
      source: new St11Orders({ clock, refs }),
      sold,
      productNumbers,
    }),
    orderCenter: new St11OrderCenter({ center: center.orders, session, refs }),
    products: {
      // Their prices and stock are changed in the office only.
      ...unbuiltProducts,
      deletion: st11Deletion({
        clock,
        center: center.products,
        sold,
        orders: () => getOrdersSnapshot().orders,
      }),
      scan: st11Scan({ clock, http, center: center.products }),
    },
  }
}
