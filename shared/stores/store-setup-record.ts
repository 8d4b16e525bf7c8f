import type { MarketplaceType } from '../market/marketplace'

export interface StoreSetupStep {
  id: 'login' | 'ownerclan' | 'center' | 'orders' | 'register'
  label: string
  state: 'done' | 'todo' | 'error' | 'locked'
  detail: string
}

export interface StoreSetupView {
  storeId: string
  title: string
  marketplaceType: MarketplaceType
  steps: StoreSetupStep[]
  complete: boolean
  /** Other stores whose supplier account works and may be copied. */
  ownerclanSources: { storeId: string; title: string; userName: string }[]
}
