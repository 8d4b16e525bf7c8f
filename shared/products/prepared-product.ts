/*
 * A product of the pool that all sellers share. The backend keeps it; every registration starts from one.
 */

/** A product's category at one marketplace. */
export interface MarketCategory {
  id?: string
  name?: string
  /** From the top level down, joined by ">". */
  fullName?: string
}

/** An option of the supplier. It may have further fields, which are kept. */
export interface ProductOption {
  /** The supplier's code of the option. */
  key: string
  /** What the option costs at the supplier, not a surcharge. */
  price: number
  quantity: number
  optionAttributes: { name: string; value: string }[]
}

export interface CertificateInfo {
  certificateType?: string
  certificateIssuer?: string
  certificateCode?: string
  companyName?: string
  certifiedDate?: string
}

export interface NaverAttribute {
  seq: number
  name: string
  valueSeq: number
  value: string
  valueUnitCode?: string
  minValue?: string
  maxValue?: string
}

export interface NaverTag {
  code: number
  text: string
}

/** The preparation adds all but the category. */
export interface NaverListing {
  category: MarketCategory & { id: string }
  attributes?: NaverAttribute[]
  tags?: NaverTag[]
  manutags?: NaverTag[]
}

/** The words from which names, tags and search texts are made. */
export interface TitleWords {
  core: string
  keywords: string[]
  modifiers: string[]
  /** Sizes and quantities as they stand in the title, such as "200g". */
  specs: string[]
}

/** For categories in which shops must show a price per unit. */
export interface UnitCapacity {
  unitPriceYn: boolean
  totalCapacityValue: number
  /** The amount that the price is shown for: 1, 10 or 100. */
  unitCapacity: number
  indicationUnit: string
}

export interface SeasonalData {
  type: 'year-round' | 'seasonal' | 'event'
  /** January is 1. */
  peakMonths: number[]
  activeMonths: number[]
  relevance: number
}

export interface PreparedProduct {
  /** The supplier's code: "W" and six digits or capital letters. */
  productId: string
  title: string
  /** What it costs at the supplier. */
  price: number
  origin?: string
  /** HTML */
  description: string
  modelName?: string
  manufacturer: string
  brand?: string
  certificationInfo?: string
  certificateInformation: CertificateInfo[]
  tags: string[]
  options: ProductOption[]
  deliveryType: 'DIRECT' | 'DELIVERY'
  /** 0 is free delivery. */
  deliveryFee: number
  boxQuantity?: number
  images: string[]
  naver: NaverListing
  coupang?: { category: MarketCategory }
  auction?: { category: MarketCategory }
  gmarket?: { category: MarketCategory }
  st11?: { category: MarketCategory }
  interpark?: { category: MarketCategory }
  toss?: { category: { id: string | number } }
  /** Only `valid` products can be sold, and `incomplete` ones once they are prepared. The backend has further words. */
  status: string
  createdAt: number
  updatedAt: number
  unitCapacity?: UnitCapacity
  /** Absent until the product is prepared. */
  titleWords?: TitleWords
  seasonal?: SeasonalData
}
