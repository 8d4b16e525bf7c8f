import type { MarketplaceType } from './marketplace'

interface AccountAlert {
  kind: 'two-factor' | 'wrong-password' | 'logged-out'
  key: string
  market: MarketplaceType
  /** Represents the account. */
  storeId: string
  storeIds: string[]
  stores: string[]
}

interface BlockedAlert {
  kind: 'blocked'
  key: string
  market: MarketplaceType
  stores: string[]
  code: string
  /** When the pause ends. */
  until: number
}

export interface SupplierAlert {
  kind: 'ownerclan' | 'ownerclan-missing' | 'ownerclan-balance'
  key: string
  storeId: string
  stores: string[]
}

export type LoginAlertCard = AccountAlert | BlockedAlert | SupplierAlert

export interface LoginAlertsSnapshot {
  cards: LoginAlertCard[]
  /** This computer is logged in to none of the seller's stores, so there is nothing that it could read. */
  isLoggedOut?: true
  /** Set while logins are being renewed one after another. */
  progress?: { current: number; total: number }
}
