import type { MarketplaceType } from '../market/marketplace'

export interface CollectStoreRow {
  storeId: string
  title: string
  market: MarketplaceType
  state: 'queued' | 'collecting' | 'done' | 'error' | 'skipped'
  startedAt?: number
  finishedAt?: number
  count?: number
}

export interface CollectProgress {
  startedAt: number
  /** True if all stores are collected, not only selected ones. */
  full: boolean
  phase: 'stores' | 'ownerclan' | 'done'
  stores: CollectStoreRow[]
  finishedAt?: number
  estimatedEndAt?: number
}
