import type { AccountLoginResult } from '../market/login'
import type { RegisteredStore } from '../market/registered-store'

/** One shop that a Toss account can manage, as the add-store screen shows it. */
export interface TossMerchantView extends RegisteredStore {
  merchantId: string
  merchantName: string
}

export interface TossAccountLogin extends AccountLoginResult {
  merchants: TossMerchantView[]
}
