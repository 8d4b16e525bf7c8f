import type { RegisteredStore } from '../market/registered-store'

/** The one shop of an 11번가 account, as the add-store screen shows it. */
export interface St11SellerView extends RegisteredStore {
  sellerNo: string
  memberId: string
  nickname: string
}

export interface St11AccountLogin {
  slotKey: string
  seller: St11SellerView
  /** Another slot already held this very account. */
  alreadyLoggedIn: boolean
}
