import type { AppSettings } from '../../shared/account/settings-record'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import type { SalesPeriod } from '../../shared/sales/period'
import type { SalesReading } from '../../shared/sales/view'
import type { KovelaApi } from '../account/kovela-api'
import type { Clock } from '../base/clock'
import type { HttpClient } from '../base/http-client'
import type { MarketInquiries } from './market-inquiries'
import type { MarketOrders, ProductNumbersCache } from './orders/market-orders'
import type { OrderCenter } from './orders/order-center'
import type { ProductOperations } from './product-operations'
import type { RegisteredProducts } from './products/catalog'
import type { MarketProducts } from './products/market-products'
import type { PrepareOwnerclanCodes } from './products/preparation'
import type { RegistrationProgresses } from './products/registration/registration'
import type { MarketGovernor } from './traffic/market-governor'

export type ReadSales = (storeId: string, period: SalesPeriod) => Promise<SalesReading>

/** All that a marketplace brings besides its logins. The rooms take from it what they serve. */
export interface Market {
  orders: MarketOrders
  orderCenter: OrderCenter
  /** Missing where the customers' inquiries are not read. */
  inquiries?: MarketInquiries
  /** Missing where the marketplace has no figures. */
  sales?: ReadSales
  products: MarketProducts
}

/**
 * What every marketplace is opened with. Its functions lead to rooms that open later: call them when there is work, not
 * while opening.
 */
export interface MarketContext {
  clock: Clock
  http: HttpClient
  governor: MarketGovernor
  productOperations: ProductOperations
  /** The path of a file in the data folder. */
  file: (name: string) => string
  api: KovelaApi
  getSettings: () => AppSettings
  productNumbers: ProductNumbersCache
  catalog: RegisteredProducts
  registrations: RegistrationProgresses
  getOrdersSnapshot: () => Pick<OrdersSnapshot, 'orders'>
  /** Reads the orders of these stores again, and with them their numbers of products. */
  refreshStoreOrders: (storeIds: readonly string[]) => void
  /**
   * Reads what buyers have ordered, unless that was done a moment ago. Returns whether it is known. Never call it while an
   * account is held.
   */
  readLatestOrders: (storeId: string) => Promise<boolean>
  isDeletingProducts: (storeId: string) => boolean
  prepareOwnerclanCodes: PrepareOwnerclanCodes
  /** The codes of a store that were to be prepared and are not done yet. */
  pendingProductPreparation: (storeId: string) => readonly string[]
}
