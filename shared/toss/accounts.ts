import type { RegisteredStore } from '../market/registered-store'

/** One shop that a Toss account can manage, as the add-store screen shows it. */
export interface TossMerchantView extends RegisteredStore {
  merchantId: string
  merchantName: string
}

export interface TossAccountLogin {
  slotKey: string
  merchants: TossMerchantView[]
  /** Another slot already held this very account. */
  alreadyLoggedIn: boolean
}
