import type { AccountLoginResult } from '../market/login'
import type { RegisteredStore } from '../market/registered-store'

/** The only shop of an 11번가 account, as shown when adding stores. */
export interface St11SellerView extends RegisteredStore {
  sellerNo: string
  memberId: string
  nickname: string
}

export interface St11AccountLogin extends AccountLoginResult {
  seller: St11SellerView
}
