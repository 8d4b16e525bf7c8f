/*
 * What screens of different folders find in each other. Besides these, everything modal is a native `<dialog>` opened
 * through dialogs.ts; the drawers of the notification centre and of the assistant are none.
 */

/** Remaining set-up steps may have changed: the notification centre judges them again. */
export const SETUP_CHANGED = 'kovela:setup-changed'

export const notifySetupChanged = () => dispatchEvent(new Event(SETUP_CHANGED))

/** Sent by the automation card of a store's settings; leads to the page where that store's automation is set. */
export const STORE_AUTOMATION_EVENT = 'kovela:store-automation'

export interface StoreAutomation {
  page: 'orders' | 'products'
  storeId: string
}

declare global {
  interface WindowEventMap {
    [SETUP_CHANGED]: Event
    [STORE_AUTOMATION_EVENT]: CustomEvent<StoreAutomation>
  }
}

/** The top bar's user menu: other controls of the bar are put before it. */
export const USER_MENU = 'user-menu'

/** The block in a store's settings that shows and changes its seller-center login. */
export const STORE_CONNECTION = 'smartstore-connection'

/** The place in the title line of a store's settings for buttons about the whole store. */
export const STORE_ACTIONS = 'store-actions'

/** Marks a bar of tabs whose pressed button tells what is shown. */
export function markTabs(bar: HTMLElement): void {
  bar.dataset.tabs = ''
}

type SwitchKey =
  'systemNotifications' | 'closeToTray' | 'preventSleep' | 'autoContractReports' | 'launchAtLogin'

/** The shell sets a switch that is marked so to every newly saved value. */
export function markSwitch(box: HTMLInputElement, key: SwitchKey): void {
  box.dataset.setting = key
}
