import { anything, type ArgumentCheck, call, event, listOf, number, optional, record, text } from './define'
import type { StoreSetupView } from '../stores/store-setup-record'
import type {
  ConvertedStoreSettings,
  StoreConvertRequest,
  StoreCreateRequest,
  StoreListRow,
  StoreSettingsView,
} from '../stores/store-record'
import type {
  NaverAddressesSetting,
  St11DeliverySetting,
  TossTemplatesSetting,
} from '../account/settings-record'
import type {
  CreatedNaverAddress,
  NaverAddressBookView,
  NaverAddressSearchResult,
} from '../smartstore/address-book'
import type { St11AddressBookView } from '../st11/address-book'
import type { TossAddressRow, TossTemplateFormOptions, TossTemplatesView } from '../toss/templates'
import { isMarketplace } from '../market/marketplace'

/** The settings of a store, and whether its center set-up is saved on this computer. */
export type StoreSettings = StoreSettingsView & { centerSetupSaved: boolean }

const conversion: ArgumentCheck<StoreConvertRequest> = (value): value is StoreConvertRequest =>
  record(value) &&
  text(value.title) &&
  record(value.credentials) &&
  Object.values(value.credentials).every(
    (account) => record(account) && Object.values(account).every(optional(text)),
  )

const creation: ArgumentCheck<StoreCreateRequest> = (value): value is StoreCreateRequest =>
  conversion(value) &&
  'marketplaceType' in value &&
  text(value.marketplaceType) &&
  isMarketplace(value.marketplaceType)

export const stores = {
  list: call<() => StoreListRow[]>([]),
  /** Each new list, also after a change on another computer. */
  onUpdated: event<StoreListRow[]>('stores:updated'),
  getSettings: call<(storeId: string) => StoreSettings>([text]),
  saveSettings: call<(storeId: string, patch: Record<string, unknown>) => StoreSettings>([text, record]),
  setupAll: call<() => StoreSetupView[]>([]),
  /** The open set-up steps that the seller has seen, in words of the page. */
  shownSteps: call<() => string[]>([]),
  keepShownSteps: call<(steps: string[]) => void>([listOf(text)]),
  copyOwnerclanAccount: call<(storeId: string, sourceStoreId: string) => void>([text, text]),
  create: call<(request: StoreCreateRequest, slotKey?: string) => StoreSettingsView>([
    creation,
    optional(text),
  ]),
  convert: call<
    (
      storeId: string,
      request: StoreConvertRequest,
      slotKey?: string,
    ) => { store: StoreSettingsView; previous: ConvertedStoreSettings }
  >([text, conversion, optional(text)]),
  delete: call<(storeId: string) => void>([text]),
  tossTemplates: call<(storeId: string) => TossTemplatesView>([text]),
  saveTossTemplates: call<(storeId: string, selection: unknown) => TossTemplatesSetting>([text, anything]),
  searchTossAddress: call<(storeId: string, keyword: string) => TossAddressRow[]>([text, text]),
  tossTemplateFormOptions: call<(storeId: string) => TossTemplateFormOptions>([text]),
  createTossDeliveryTemplate: call<(storeId: string, input: unknown) => { deliveryTemplateId: number }>([
    text,
    anything,
  ]),
  createTossReturnTemplate: call<
    (storeId: string, input: unknown) => { exchangeRefundTemplateId: number; returnLocationId?: number }
  >([text, anything]),
  naverAddresses: call<(storeId: string) => NaverAddressBookView>([text]),
  saveNaverAddresses: call<(storeId: string, selection: unknown) => NaverAddressesSetting>([text, anything]),
  searchNaverAddress: call<(storeId: string, keyword: string) => NaverAddressSearchResult>([text, text]),
  createNaverAddressBook: call<(storeId: string, input: unknown) => CreatedNaverAddress>([text, anything]),
  st11Addresses: call<(storeId: string) => St11AddressBookView>([text]),
  saveSt11Addresses: call<(storeId: string, selection: unknown) => St11DeliverySetting>([text, anything]),
  /** `inbound` shows the addresses for returns, anything else those from which goods are sent. */
  openSt11AddressBook: call<(storeId: string, kind: string) => void>([text, text]),
  /** Returns the number of the new template. */
  createSt11SendCloseTemplate: call<(storeId: string, days?: number) => number>([text, optional(number)]),
}
