/** The marketplaces by the names that stores carry. */
export type MarketplaceType = 'naver' | 'toss' | 'st11'

/** The same by the names of lanes, cooldowns and the diagnostics log. */
export type MarketArea = 'smartstore' | 'toss' | 'st11'

export const marketAreas: Readonly<Record<MarketplaceType, MarketArea>> = {
  naver: 'smartstore',
  toss: 'toss',
  st11: 'st11',
}
