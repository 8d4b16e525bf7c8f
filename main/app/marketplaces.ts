import type { MarketplaceType } from '../../shared/market/marketplace'
import type { MarketSessionApi } from '../market/market-session'
import type { StoreMarket } from './store-markets'

/** The logins of one marketplace, for all who need them. */
export type Marketplace = MarketSessionApi & StoreMarket

export type Marketplaces = Record<MarketplaceType, Marketplace>
