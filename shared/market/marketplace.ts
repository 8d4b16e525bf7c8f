/** The types of marketplace, as stores name them. */
export type MarketplaceType = 'naver' | 'toss' | 'st11'

/** The same marketplaces, as lanes, cooldowns and the diagnostics log name them. */
export const marketAreas = ['smartstore', 'toss', 'st11'] as const
export type MarketArea = (typeof marketAreas)[number]

/** All names of one marketplace. Screens, messages and the log take them from here. */
export interface Marketplace {
  type: MarketplaceType
  area: MarketArea
  name: string
  /** For lines that also name the store. */
  shortName: string
  /** The company whose account logs in to the center. */
  account: string
  /** The web site where sellers run their shop. */
  center: string
  /** What a seller has there; the second is the object of a sentence. */
  shop: string
  shopAsObject: string
  /** The choices that a seller must make before products can be registered. */
  centerSetup: string
  /** The sign beside the name. */
  mark: string
}

/** In the order in which sellers see them listed. */
export const marketplaces: Readonly<Record<MarketplaceType, Marketplace>> = {
  naver: {
    type: 'naver',
    area: 'smartstore',
    name: '스마트스토어',
    shortName: '스마트스토어',
    account: '네이버',
    center: '스마트스토어센터',
    shop: '스토어',
    shopAsObject: '스토어를',
    centerSetup: '스마트스토어 출고지·반품지',
    mark: 'N',
  },
  toss: {
    type: 'toss',
    area: 'toss',
    name: '토스쇼핑',
    shortName: '토스',
    account: '토스',
    center: '토스쇼핑 파트너스',
    shop: '상점',
    shopAsObject: '상점을',
    centerSetup: '토스 배송·반품 양식',
    mark: 'toss',
  },
  st11: {
    type: 'st11',
    area: 'st11',
    name: '11번가',
    shortName: '11번가',
    account: '11번가',
    center: '11번가 셀러오피스',
    shop: '스토어',
    shopAsObject: '스토어를',
    centerSetup: '11번가 출고지·반품지',
    mark: '11',
  },
}

export const marketplacesByArea: Readonly<Record<MarketArea, Marketplace>> = {
  smartstore: marketplaces.naver,
  toss: marketplaces.toss,
  st11: marketplaces.st11,
}

/** Coupang stores are run from the web edition and only shown here. */
const coupang = { name: '쿠팡', mark: 'C' }

export const isMarketplace = (type: string): type is MarketplaceType => Object.hasOwn(marketplaces, type)

/** Returns the names for any type that the backend may send. */
export function namesOf(type: string): Pick<Marketplace, 'name' | 'mark'> {
  if (isMarketplace(type)) return marketplaces[type]
  return type === 'coupang' ? coupang : { name: type, mark: type.slice(0, 1) }
}
