import type { Market, MarketContext } from '../market/market'
import type { MarketSessionApi } from '../market/market-session'
import type { ProductEdits } from '../market/products/product-edits'
import { SoldHistories } from '../market/orders/sold-history'
import { StoreOrders } from '../market/orders/store-orders'
import { TossOrderCenter } from './actions/toss-order-center'
import type { TossCenter } from './center/toss-center'
import { TossOrders } from './collection/toss-orders'
import { TossInquiries } from './inquiries/toss-inquiries'
import { TossAskedEdits } from './products/asked-edits'
import { tossScan } from './products/catalog-scan'
import { tossDeletion } from './products/deletion'
import { TossProductEdits } from './products/product-edits'
import { tossWinnerCandidates } from './products/winner-candidates'
import { makeTossRegistration, type RegistrationOptions } from './registration/make-registration'
import { TrackedProducts } from './registration/tracked-products'
import { tossSales } from './sales'

interface TossShopDeps
  extends Omit<RegistrationOptions, 'orders' | 'sold' | 'tracked'>,
    Pick<MarketContext, 'productNumbers' | 'getOrdersSnapshot' | 'refreshStoreOrders'> {
  center: TossCenter
  session: Pick<MarketSessionApi, 'openInCenter'>
  /** Why to-dos must wait in a store. */
  obstacle: NonNullable<ProductEdits['obstacle']>
}

/** What the seller sells on Toss Shopping: the orders, the inquiries and the products. */
export function openTossShop(deps: TossShopDeps) {
  const { clock, file, center, session, productNumbers, refreshStoreOrders } = deps
  const orders = new TossOrders({ clock })
  const sold = new SoldHistories({ clock, folder: file('toss-sold-history') })
  const tracked = new TrackedProducts({ clock, file })
  const products = { ...deps, sold, tracked, orders: () => deps.getOrdersSnapshot().orders }
  const { inspection, products: registering } = makeTossRegistration(products)
  const market: Market = {
    orders: new StoreOrders({ clock, center: center.orders, source: orders, sold, productNumbers }),
    orderCenter: new TossOrderCenter({
      clock,
      center: center.orders,
      session,
      orders,
      refresh: (storeId) => refreshStoreOrders([storeId]),
    }),
    inquiries: new TossInquiries({ clock, center: center.orders }),
    sales: tossSales(center.orders),
    products: {
      ...registering,
      deletion: tossDeletion(products),
      scan: tossScan(products),
      edits: new TossProductEdits(products),
      askedEdits: new TossAskedEdits(products),
      winnerCandidates: tossWinnerCandidates(products),
    },
  }
  return { market, inspection }
}
