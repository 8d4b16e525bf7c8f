import type { StoreCredentials } from '../../shared/stores/store-record'
import type { MarketplaceType } from '../../shared/market/marketplace'
import type { NaverAccountLogin } from '../../shared/smartstore/accounts'
import type { St11AccountLogin } from '../../shared/st11/accounts'
import type { TossAccountLogin } from '../../shared/toss/accounts'
import type { AccountSlot, AccountSlots, MarketSessionApi } from '../market/market-session'

/** The logins of one marketplace. */
export type Marketplace<NewAccount = unknown> = MarketSessionApi<NewAccount> & StoreMarketplace

export interface Marketplaces {
  naver: Marketplace<NaverAccountLogin>
  toss: Marketplace<TossAccountLogin>
  st11: Marketplace<St11AccountLogin>
}

/** The part that the list of stores and its handlers need. */
export interface StoreMarketplace
  extends Pick<MarketSessionApi, 'setStores' | 'removeStore' | 'checkStatus'> {
  readonly slots: Pick<AccountSlots, 'prefer'>
  /** The slot that a person picked for a store. Throws when it no longer serves the store's account. */
  selectedSlot(slotKey: string, accountId: string): AccountSlot
}

export type StoreMarketplaces = Record<MarketplaceType, StoreMarketplace>

/** The id of the store's account at its marketplace; empty without one. */
export const accountIdOf = (market: MarketplaceType, { naver, toss, st11 }: StoreCredentials): string =>
  ({ naver: naver?.accountId, toss: toss?.merchantId, st11: st11?.sellerNo })[market] ?? ''
