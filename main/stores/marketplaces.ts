import type { StoreCredentials } from '../../shared/stores/store-record'
import type { MarketplaceType } from '../../shared/market/marketplace'
import type { NaverAccountLogin } from '../../shared/smartstore/accounts'
import type { St11AccountLogin } from '../../shared/st11/accounts'
import type { TossAccountLogin } from '../../shared/toss/accounts'
import type { AccountSlot, AccountSlots, MarketSessionApi } from '../market/market-session'

/** The logins of one marketplace, for all who need them. */
export type Marketplace<NewAccount = unknown> = MarketSessionApi<NewAccount> & StoreMarketplace

export interface Marketplaces {
  naver: Marketplace<NaverAccountLogin>
  toss: Marketplace<TossAccountLogin>
  st11: Marketplace<St11AccountLogin>
}

/** As much of it as the seller's list of stores needs. */
export interface StoreMarketplace
  extends Pick<MarketSessionApi, 'setStores' | 'removeStore' | 'checkStatus'> {
  readonly slots: Pick<AccountSlots, 'prefer'>
  /** The login that a person picked for a store; throws when it does not reach the store's account any more. */
  selectedSlot(slotKey: string, accountId: string): AccountSlot
}

export type StoreMarketplaces = Record<MarketplaceType, StoreMarketplace>

/** By which each marketplace knows whose store it is. */
export const accountIdOf = (market: MarketplaceType, { naver, toss, st11 }: StoreCredentials): string =>
  ({ naver: naver?.accountId, toss: toss?.merchantId, st11: st11?.sellerNo })[market] ?? ''
