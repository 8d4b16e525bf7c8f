import type { HttpClient } from '../base/http-client'
import type { Market, MarketContext } from '../market/market'
import type { MarketSessionApi } from '../market/market-session'
import { SoldHistories } from '../market/orders/sold-history'
import { StoreOrders } from '../market/orders/store-orders'
import { St11OrderCenter } from './actions/st11-order-center'
import type { openSt11Center } from './center/st11-center'
import { OrderRefs } from './collection/order-refs'
import { St11Orders } from './collection/st11-orders'
import { St11AskedEdits } from './products/asked-edits'
import { st11Scan } from './products/catalog-scan'
import { st11Deletion } from './products/deletion'
import { St11ProductEdits } from './products/product-edits'
import { makeSt11Registration, type RegistrationOptions } from './registration/make-registration'

interface St11ShopDeps
  extends Omit<RegistrationOptions, 'center'>,
    Pick<MarketContext, 'productNumbers' | 'getOrdersSnapshot'> {
  http: Pick<HttpClient, 'download'>
  center: ReturnType<typeof openSt11Center>
  session: Pick<MarketSessionApi, 'openInCenter'>
}

/** What the seller sells on 11번가: the orders, what is done with them, and the products. */
export function openSt11Shop(deps: St11ShopDeps): Market {
  const { clock, http, file, center, session, productNumbers, getOrdersSnapshot } = deps
  const refs = new OrderRefs()
  const sold = new SoldHistories({ clock, folder: file('st11-sold-history') })
  const { products, completions } = makeSt11Registration({ ...deps, center: center.products })
  const ofProducts = {
    ...deps,
    center: center.products,
    sold,
    orders: () => getOrdersSnapshot().orders,
    obstacle: completions.obstacle,
    waiting: completions.waiting,
  }
  return {
    orders: new StoreOrders({
      clock,
      center: center.orders,
      source: new St11Orders({ clock, refs }),
      sold,
      productNumbers,
    }),
    orderCenter: new St11OrderCenter({ clock, center: center.orders, session, refs }),
    products: {
      ...products,
      deletion: st11Deletion(ofProducts),
      scan: st11Scan({ clock, http, center: center.products }),
      edits: new St11ProductEdits(ofProducts),
      askedEdits: new St11AskedEdits(ofProducts),
    },
  }
}
