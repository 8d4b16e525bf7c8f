/** The marketplaces by the names that stores carry. */
export type MarketplaceType = 'naver' | 'toss' | 'st11'

/** The same by the names of lanes, cooldowns and the diagnostics log. */
export type MarketArea = 'smartstore' | 'toss' | 'st11'

/** What sellers call the page where they run their shop. */
export const centerNames: Readonly<Record<MarketplaceType, string>> = {
  naver: '스마트스토어센터',
  toss: '토스쇼핑 파트너스',
  st11: '11번가 셀러오피스',
}

/** Whose account opens it, in as few letters as possible. */
export const accountNames: Readonly<Record<MarketplaceType, string>> = {
  naver: '네이버',
  toss: '토스',
  st11: '11번가',
}

export const marketAreas: Readonly<Record<MarketplaceType, MarketArea>> = {
  naver: 'smartstore',
  toss: 'toss',
  st11: 'st11',
}
