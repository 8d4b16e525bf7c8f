import type { NaverAccountLogin } from '../../../shared/smartstore/accounts'
import type { St11AccountLogin } from '../../../shared/st11/accounts'
import type { TossAccountLogin } from '../../../shared/toss/accounts'
import type { MarketSessionApi } from '../../market/market-session'
import type { StoreMarket } from './store-markets'

/** The logins of one marketplace, for all who need them. */
export type Marketplace<NewAccount = unknown> = MarketSessionApi<NewAccount> & StoreMarket

export interface Marketplaces {
  naver: Marketplace<NaverAccountLogin>
  toss: Marketplace<TossAccountLogin>
  st11: Marketplace<St11AccountLogin>
}
