import { entryOf } from '../stores/per-store'
import type { AppSettings } from '../account/settings-record'
import type { StoreListRow } from '../stores/store-record'
import { autoCancelEnabled, autoInvoiceEnabled, supportsOrderProcessing } from '../stores/store-switches'
import { isAppManaged } from '../stores/stores'

/**
 * The titles of the stores for which an automation is on or off. Stores that it does not support are in neither list.
 */
export interface AutomationState {
  state: 'none' | 'on' | 'off' | 'partial'
  on: string[]
  off: string[]
}

const switches = {
  autoOrder: (settings: AppSettings, storeId: string) =>
    entryOf(settings.autoOrderStores, storeId)?.enabled === true,
  autoInvoice: autoInvoiceEnabled,
  autoCancel: autoCancelEnabled,
  autoFill: (settings: AppSettings, storeId: string) =>
    entryOf(settings.autoFillStores, storeId)?.enabled === true,
}

type AutomationSummary = Record<keyof typeof switches, AutomationState>

export function automationStatus(stores: readonly StoreListRow[], settings: AppSettings): AutomationSummary {
  const ours = stores.filter(
    (store) => Boolean(store.storeId) && isAppManaged(store) && supportsOrderProcessing(store),
  )
  const summary = (isOn: (settings: AppSettings, storeId: string) => boolean): AutomationState => {
    const titles = (wanted: boolean) =>
      ours.filter(({ storeId }) => isOn(settings, storeId) === wanted).map(({ title }) => title)
    const [on, off] = [titles(true), titles(false)]
    if (ours.length === 0) return { state: 'none', on, off }
    if (off.length === 0) return { state: 'on', on, off }
    return { state: on.length === 0 ? 'off' : 'partial', on, off }
  }
  return {
    autoOrder: summary(switches.autoOrder),
    autoInvoice: summary(switches.autoInvoice),
    autoCancel: summary(switches.autoCancel),
    autoFill: summary(switches.autoFill),
  }
}
