import type { Market } from '../market/market'
import type { WithPreparationCenter } from '../market/products/preparation'
import { type SmartstoreOrdersDeps, SmartstoreOrders } from './collection/store-collection'
import { SmartstoreOrderCenter } from './actions/smartstore-order-center'
import type { SmartstoreCenter } from './center/smartstore-center'
import { SmartstoreInquiries } from './inquiries/smartstore-inquiries'
import { SmartstoreAskedEdits } from './products/asked-edits'
import { smartstoreScan } from './products/catalog-scan'
import { smartstoreDeletion } from './products/deletion'
import { SmartstoreProductEdits } from './products/product-edits'
import { FormSessions } from './products/product-forms'
import { makeSmartstoreRegistration, type RegistrationOptions } from './registration/make-registration'
import { naverSales } from './sales'
import type { SmartstoreSession } from './session'

interface SmartstoreShopDeps
  extends RegistrationOptions,
    Pick<SmartstoreOrdersDeps, 'selfCheck' | 'amounts'> {
  center: SmartstoreCenter
  session: SmartstoreSession
}

export interface SmartstoreShop extends Market {
  /** For products that other marketplaces get. */
  withPreparationCenter: WithPreparationCenter
}

/** What the seller sells on SmartStore: the orders, the inquiries and the products. */
export function openSmartstoreShop(deps: SmartstoreShopDeps): SmartstoreShop {
  const { center, catalog, withCenterSession } = deps
  const sessions = new FormSessions({ withCenterSession })
  const edits = new SmartstoreProductEdits(sessions)
  const deletion = smartstoreDeletion(withCenterSession, deps.clock)
  const { products, withPreparationCenter } = makeSmartstoreRegistration(deps)
  return {
    withPreparationCenter,
    orders: new SmartstoreOrders(deps),
    orderCenter: new SmartstoreOrderCenter({ center }),
    inquiries: new SmartstoreInquiries(deps),
    sales: naverSales(withCenterSession),
    products: {
      ...products,
      deletion,
      scan: smartstoreScan(deps),
      edits,
      askedEdits: new SmartstoreAskedEdits({ sessions, edits, deletion, catalog }),
    },
  }
}
