import type { Market } from '../market/market'
import { type SmartstoreOrdersDeps, SmartstoreOrders } from './collection/store-collection'
import { SmartstoreOrderCenter } from './actions/smartstore-order-center'
import type { SmartstoreCenter } from './center/smartstore-center'
import { SmartstoreInquiries } from './inquiries/smartstore-inquiries'
import { SmartstoreAskedEdits } from './products/asked-edits'
import { smartstoreScan } from './products/catalog-scan'
import { smartstoreDeletion } from './products/deletion'
import { SmartstoreProductEdits } from './products/product-edits'
import { FormSessions } from './products/product-forms'
import { openSmartstoreRegistration, type RegistrationOptions } from './registration/open-registration'
import { naverSales } from './sales'
import type { SmartstoreSession } from './session'

interface SmartstoreShopDeps extends RegistrationOptions, Pick<SmartstoreOrdersDeps, 'selfCheck'> {
  center: SmartstoreCenter
  session: SmartstoreSession
}

/** What the seller sells on SmartStore: the orders, the inquiries and the products. */
export function openSmartstoreShop(deps: SmartstoreShopDeps): Market {
  const { center, withCenterSession, catalog } = deps
  const sessions = new FormSessions({ withCenterSession })
  const edits = new SmartstoreProductEdits(sessions)
  return {
    orders: new SmartstoreOrders(deps),
    orderCenter: new SmartstoreOrderCenter({ center }),
    inquiries: new SmartstoreInquiries(deps),
    sales: naverSales(withCenterSession),
    products: {
      ...openSmartstoreRegistration(deps),
      deletion: smartstoreDeletion(withCenterSession),
      scan: smartstoreScan(deps),
      edits,
      askedEdits: new SmartstoreAskedEdits({
        sessions,
        edits,
        isAbsent: (...product) => catalog.isAbsent(...product),
      }),
    },
  }
}
