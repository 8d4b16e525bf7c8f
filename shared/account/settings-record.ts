export type NotifyLevel = 'all' | 'important' | 'off'

/** Keyed by store id, which may be any text: see `shared/stores/per-store.ts`. */
export type PerStore<T> = Record<string, T>

export interface AutoOrderSetting {
  enabled: boolean
  /** Percent, 0 to 100. Orders with a lower margin are not placed automatically. */
  minMarginRate: number
  /** Orders paid before are not ordered automatically. */
  enabledAt: number
}

export interface AutoFillSetting {
  enabled: boolean
  mode: 'limit' | 'count'
  count: number
}

export interface RotateSetting {
  enabled: boolean
  intervalDays: number
  count: number
}

export interface TossTemplatesSetting {
  deliveryTemplateId?: number
  exchangeRefundTemplateId?: number
}

export interface NaverAddressesSetting {
  releaseAddressId?: number
  returnAddressId?: number
}

export interface St11DeliverySetting {
  sendAddressSeq: number
  returnAddressSeq: number
  sendCloseTemplateNo: number
  returnFee: number
  exchangeFee: number
}

export interface AppSettings {
  theme: 'system' | 'light' | 'dark'
  systemNotifications: boolean
  centerCredentialAutoSave: boolean
  closeToTray: boolean
  autoContractReports: boolean
  preventSleep: boolean
  launchAtLogin: boolean
  launchAtLoginAsked: boolean
  autoInvoiceDefault: boolean
  autoInvoiceStores: PerStore<boolean>
  autoOrderStores: PerStore<AutoOrderSetting>
  autoCancelDefault: boolean
  autoCancelStores: PerStore<boolean>
  autoLoginStores: PerStore<boolean>
  orderAppNotify: NotifyLevel
  orderKakaoNotify: NotifyLevel
  inquiryAppNotify: NotifyLevel
  inquiryKakaoNotify: NotifyLevel
  inquiryQuickReplies: string[]
  mcpEnabled?: boolean
  mcpPort?: number
  autoFillStores?: PerStore<AutoFillSetting>
  autoFillPaused?: PerStore<boolean>
  autoRotateStores?: PerStore<RotateSetting>
  tossInspectingGate?: PerStore<boolean>
  tossTemplates?: PerStore<TossTemplatesSetting>
  naverAddresses?: PerStore<NaverAddressesSetting>
  st11Delivery?: PerStore<St11DeliverySetting>
}

/** A map in the patch replaces the whole saved map. */
export type AppSettingsPatch = Partial<AppSettings>
