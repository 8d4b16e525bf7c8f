import type { AppSettings } from '../../shared/account/settings-record'
import type { InquiriesSnapshot } from '../../shared/inquiries/inquiry-record'
import type { MarketplaceType } from '../../shared/market/marketplace'
import type { StoreMeta } from '../../shared/mcp/store-views'
import type {
  ErrorReportInput,
  ErrorReportItem,
  ErrorReportReceipt,
  ErrorReportRecord,
} from '../../shared/notices/error-report'
import type { InboxSnapshot } from '../../shared/notices/notice-record'
import type { UpdateState } from '../../shared/notices/update-state'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import type { DeletionProgress } from '../../shared/products/keeping/deletion-record'
import type { PreparedProduct } from '../../shared/products/prepared-product'
import type { RegistrationProgress } from '../../shared/products/registration-record'
import type { RotationState } from '../../shared/products/keeping/rotation-record'
import type { SalesPeriod } from '../../shared/sales/period'
import type { SalesStore, StoreSalesResult } from '../../shared/sales/view'
import type { StoreSetupView } from '../../shared/stores/store-setup-record'
import type { Clock } from '../base/clock'
import type { DiagnosticReport } from '../diagnostics/incident-report'
import type { AskedProductEdits } from '../market/products/asked-edits'
import type { ListWinnerCandidates } from '../market/products/winner-candidates'
import type { ReportEnvironment } from '../notices/error-report-payload'

export interface ProductStore {
  storeId: string
  title: string
  marketplace: MarketplaceType
}

/** An error report that waits for the seller's approval. */
export interface PreparedErrorReport {
  /** Exactly what is sent. */
  display: string
  summaryLines: string[]
  /** Sends it once, however often it is called. After a failure it may be tried again. */
  submit(): Promise<ErrorReportReceipt>
}

/** A report that was asked for, by its description. It has an id once the maker has it. */
interface SentReport {
  at: number
  reportId?: string
}

/**
 * All that the tools read and do. Snapshots are the application's own objects: sort and cut copies. What a tool must
 * remember from one call to the next is kept here as well, because each request gets new tools.
 */
export interface McpDataSource {
  clock: Clock
  now: () => number
  /** No tool may tell anything of the seller while this is false. */
  signedIn: () => boolean
  orders: () => OrdersSnapshot
  inquiries: () => InquiriesSnapshot
  notifications: () => InboxSnapshot | undefined
  settings: () => AppSettings
  storeMeta: (storeId: string) => StoreMeta
  productRegistration: (storeId: string) => RegistrationProgress | undefined
  productDeletion: (storeId: string) => DeletionProgress | undefined
  productRotation: (storeId: string) => RotationState
  app: () => { version: string; update: UpdateState }
  /** Collects as the refresh button does. Resolves to whether all went well. */
  refreshOrders: (storeId?: string) => Promise<boolean>
  refreshInquiries: (storeId?: string) => Promise<void>
  salesStores: () => Promise<SalesStore[]>
  storeSales: (store: SalesStore, period: SalesPeriod) => Promise<StoreSalesResult>
  productStores: () => Promise<ProductStore[]>
  /** What the store calls the product with this code of the supplier, if that is known here. */
  productName: (storeId: string, code: string) => string | undefined
  /** At most 100 codes. Those that the backend does not know are left out. */
  ocProducts: (codes: readonly string[]) => Promise<PreparedProduct[]>
  setPrices: (
    store: ProductStore,
    ...change: Rest<Parameters<AskedProductEdits['setPrices']>>
  ) => ReturnType<AskedProductEdits['setPrices']>
  soldOut: (
    store: ProductStore,
    ...change: Rest<Parameters<AskedProductEdits['soldOut']>>
  ) => ReturnType<AskedProductEdits['soldOut']>
  tossWinnerCandidates: ListWinnerCandidates
  /** What goes with an error report. Throws the reason while there is none. */
  diagnostics: () => DiagnosticReport
  environment: () => Promise<ReportEnvironment>
  /** May take long, because it asks the marketplaces. */
  storeSetup: () => Promise<StoreSetupView[]>
  prepareErrorReport: (input: ErrorReportInput) => Promise<PreparedErrorReport>
  /** The latest ones, in no order. */
  errorReports: () => Promise<ErrorReportItem[]>
  errorReport: (reportId: string) => Promise<ErrorReportRecord>
  readonly sentReports: Map<string, SentReport>
}

type Rest<Parameters extends unknown[]> = Parameters extends [unknown, ...infer Others] ? Others : never
