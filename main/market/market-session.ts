import type { Store } from '../../shared/stores/store-record'
import type { LoginStatus, LoginWindowState } from '../../shared/market/login'

/** One browser session that this computer keeps for one account of a marketplace. */
export interface AccountSlot {
  readonly slotId: string
  /** Names the browser session. */
  readonly partition: string
}

/** Which account slot serves which store. */
export interface AccountSlots<Slot extends AccountSlot = AccountSlot> {
  /** Undefined for a store that no login on this computer reaches. */
  get(storeId: string): Slot | undefined
  stores(slot: Slot): string[]
  /** The slot that a store had before it was logged out, where a logout takes it away. */
  formerSlot?(storeId: string): Slot | undefined
  /** The person chose this slot for the store. */
  prefer(storeId: string, slot: Slot): void
}

/** The logins of one marketplace: what all of them offer, whatever their pages and calls look like. */
export interface MarketSessionApi<NewAccount = unknown, Slot extends AccountSlot = AccountSlot> {
  readonly slots: AccountSlots<Slot>
  /** Given every list of the seller's stores, those of other marketplaces included. */
  setStores(stores: readonly Store[]): void
  /** The store was deleted; its account stays logged in for the others. */
  removeStore(storeId: string): void

  /** Never rejects. `manual`: a person asked, so it may try during a pause. */
  checkStatus(storeId: string, options?: { manual?: boolean }): Promise<LoginStatus>
  isLoginOpen(storeId: string): boolean
  /** Reads memory and addresses only. */
  loginWindowStates(): LoginWindowState[]
  /** Whether the marketplace asked this account for a second factor, also while no window is open. */
  isTwoFactor?(slotId: string): boolean

  /** Opens the login window of the store's account, or joins it, and answers when it ends. */
  openLogin(storeId: string, title: string, options?: { auto?: boolean }): Promise<LoginStatus>
  /** The stores of the account on which the store's last login window ended. */
  getLoginStores(storeId: string): string[]
  /** Adds an account whose stores the seller does not run here yet. */
  loginNewAccount(): Promise<NewAccount>
  /** Logs out the whole account, and all its stores with it. */
  logout(storeId: string): Promise<LoginStatus>
  /** Shows the seller center to the person, at its order management unless an address is given. */
  openInCenter(storeId: string, place?: { url?: string; productOrderNo?: string }): Promise<void>
}

/** The stores that a login or logout of this one touches: all of its account, or itself alone without one. */
export function storesOfAccount({ slots }: Pick<MarketSessionApi, 'slots'>, storeId: string): string[] {
  const slot = slots.get(storeId)
  return slot === undefined ? [storeId] : slots.stores(slot)
}
