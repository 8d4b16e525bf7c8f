import { isMargin } from '../account/app-settings'
import { isMarketplace } from '../market/marketplace'
import { entryOf } from './per-store'
import type { AppSettings, AutoOrderSetting } from '../account/settings-record'
import { isAppManaged } from './stores'

/** What the switches of one store say, for stores that were never switched too. */

export const autoInvoiceEnabled = (settings: AppSettings, storeId: string): boolean =>
  entryOf(settings.autoInvoiceStores, storeId) ?? settings.autoInvoiceDefault

export const autoCancelEnabled = (settings: AppSettings, storeId: string): boolean =>
  entryOf(settings.autoCancelStores, storeId) ?? settings.autoCancelDefault

export const autoLoginEnabled = (settings: AppSettings, storeId: string): boolean =>
  entryOf(settings.autoLoginStores, storeId) ?? true

interface OrderedStore {
  storeId: string
  managedBy?: string
  /** What the backend holds; it may be anything. */
  minMarginRate?: number
}

/** Automatic ordering as it is in force: always off for a store that is not ours. */
export function localAutoOrder(settings: AppSettings, store: OrderedStore): AutoOrderSetting {
  const entry = entryOf(settings.autoOrderStores, store.storeId)
  return {
    enabled: isAppManaged(store) && entry?.enabled === true,
    minMarginRate: entry?.minMarginRate ?? marginOf(store),
    enabledAt: entry?.enabledAt ?? 0,
  }
}

/** A store that was added here starts with automatic ordering on; undefined where the seller has decided before. */
export function newStoreAutoOrderPatch(
  settings: AppSettings,
  store: OrderedStore,
  now: number,
): Pick<AppSettings, 'autoOrderStores'> | undefined {
  const { autoOrderStores } = settings
  if (entryOf(autoOrderStores, store.storeId) !== undefined) return undefined
  const entry = { enabled: true, minMarginRate: marginOf(store), enabledAt: now }
  return { autoOrderStores: { ...autoOrderStores, [store.storeId]: entry } }
}

export const supportsOrderProcessing = ({ marketplaceType }: { marketplaceType?: string }): boolean =>
  marketplaceType !== undefined && isMarketplace(marketplaceType)

const marginOf = ({ minMarginRate }: OrderedStore) => (isMargin(minMarginRate) ? minMarginRate : 10)
