import type { TossTemplatesSetting } from '../account/settings-record'

/** What shipping costs and how long it takes, as the seller has set it up at Toss Shopping. */
export interface TossDeliveryTemplate {
  id: number
  name: string
  isMain: boolean
  deliveryCompanyName?: string
  preparationDays?: number
  jejuDeliveryFee?: number
  islandsMountainsDeliveryFee?: number
  /** Why products can't be registered with it. */
  problems: string[]
}

/** Where goods are returned to, and what that costs. */
export interface TossReturnTemplate {
  id: number
  name: string
  isMain: boolean
  locationAddress?: string
  exchangeReturnTermDescription?: string
  problems: string[]
}

export interface TossTemplatesView {
  delivery: TossDeliveryTemplate[]
  returns: TossReturnTemplate[]
  /** The store's saved choice. The center may no longer have it. */
  selection: TossTemplatesSetting
}

/** What a new template can be made of. */
export interface TossTemplateFormOptions {
  deliveryCompanies: { id: number; name: string; code: string }[]
  blockedRegionPolicies: { policyId: number; name: string; type: string }[]
  existingReturnLocations: { id: number; address: string }[]
}

export interface TossAddressRow {
  zipcode: string
  address: string
}

export interface TossDeliveryTemplateInput {
  name: string
  deliveryCompanyId: number
  preparationDays: number
  deliveryFeeType: 'FREE' | 'PAID'
  deliveryFee: number
  blockedRegionPolicyId?: number
  jejuDeliveryFee: number
  islandsMountainsDeliveryFee: number
  makeMain: boolean
}

export interface TossReturnTemplateInput {
  name: string
  returnLocation: { existingId: number } | { zipCode: string; address: string; detailAddress: string }
  applicationTerm: string
  refundFee: number
  exchangeFee: number
  makeMain: boolean
}
