import type { AccountLoginResult } from '../market/login'
import type { RegisteredStore } from '../market/registered-store'

/** A shop that a Toss account can manage, as shown when adding stores. */
export interface TossMerchantView extends RegisteredStore {
  merchantId: string
  merchantName: string
}

export interface TossAccountLogin extends AccountLoginResult {
  merchants: TossMerchantView[]
}
