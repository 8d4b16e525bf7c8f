import type { MarketplaceType } from '../market/marketplace'

export interface StoreCredentials {
  naver?: { accountId?: string }
  toss?: { merchantId?: string; merchantName?: string }
  st11?: { sellerNo?: string; memberId?: string; nickname?: string }
}

/** What the page may see of a store: no password, no account of another marketplace. */
export interface StoreSettingsView {
  storeId: string
  title: string
  marketplaceType: MarketplaceType
  hasOwnerclanPassword: boolean
  managedBy?: string
  convertedAt?: number
  name?: string
  description?: string
  serviceCenterPhone?: string
  credentials: StoreCredentials
  ownerclanUserName?: string
  priceRates?: [number, number, number]
  area2extraFee?: number
  shippingTransferEnabled?: boolean
  shippingTransferFee?: number
  autoOrderEnabled?: boolean
  minMarginRate?: number
  kakaoNotifyEnabled?: boolean
  phoneNumber?: string
  detailHeaderHtml?: string
  detailFooterHtml?: string
}

/** A store as the backend returns it. Main process only, because it contains the supplier's password. */
export interface Store
  extends Omit<StoreSettingsView, 'marketplaceType' | 'hasOwnerclanPassword' | 'credentials'> {
  /** Old Naver stores have none. */
  marketplaceType?: MarketplaceType
  status?: string
  /** The account id of old Naver stores, where `credentials` has none. */
  accountId?: string
  credentials?: StoreCredentials
  ownerclanPassword?: string
}

export interface StoreListRow {
  storeId: string
  title: string
  status?: string
  managedBy?: string
  convertedAt?: number
  marketplaceType: MarketplaceType
  /** These three are set only for stores that this application runs. */
  missingInfo?: string[]
  registerSetupMissing?: string[]
  setupIncomplete?: boolean
}

export interface StoreCreateRequest {
  title: string
  marketplaceType: MarketplaceType
  /** Only the entry of that marketplace. */
  credentials: StoreCredentials
}

export interface StoreConvertRequest {
  title: string
  credentials: StoreCredentials
}

/** The settings of the store in the web edition before it was imported. */
export interface ConvertedStoreSettings {
  autoOrderEnabled?: boolean
  minMarginRate?: number
  autoRotateEnabled?: boolean
  autoRotateIntervalDays?: number
  autoRotateCount?: number
  autoFillEnabled?: boolean
  autoFillTargetCount?: number
}

export interface StoreConvertResult {
  store: Store
  previous: ConvertedStoreSettings
}

/** A store for the collectors. Main process only, because it contains the supplier's password. */
export interface CollectorStore {
  storeId: string
  title: string
  status?: string
  marketplaceType: MarketplaceType
  accountId?: string
  ownerclanUserName?: string
  ownerclanPassword?: string
}
