import type { Market, MarketContext } from '../market/market'
import type { MarketSessionApi } from '../market/market-session'
import { unbuiltProducts } from '../market/products/market-products'
import { SoldHistories } from '../market/sold-history'
import { StoreOrders } from '../market/store-orders'
import { TossOrderCenter } from './actions/toss-order-center'
import type { TossCenter } from './center/toss-center'
import { TossOrders } from './collection/toss-orders'
import { TossInquiries } from './inquiries/toss-inquiries'
import { tossSales } from './sales'

interface TossShopDeps
  extends Pick<MarketContext, 'clock' | 'file' | 'productNumbers' | 'refreshStoreOrders'> {
  center: TossCenter
  session: Pick<MarketSessionApi, 'openInCenter'>
}

/** What the seller sells on Toss Shopping: the orders, the inquiries and the products. */
export function openTossShop(deps: TossShopDeps): Market {
  const { clock, file, center, session, productNumbers, refreshStoreOrders } = deps
  const orders = new TossOrders({ clock })
  const sold = new SoldHistories({ clock, folder: file('toss-sold-history') })
  return {
    orders: new StoreOrders({ clock, center: center.orders, source: orders, sold, productNumbers }),
    orderCenter: new TossOrderCenter({
      center: center.orders,
      session,
      orders,
      refresh: (storeId) => refreshStoreOrders([storeId]),
    }),
    inquiries: new TossInquiries({ clock, center: center.orders }),
    sales: tossSales(center.orders),
    products: unbuiltProducts,
  }
}
