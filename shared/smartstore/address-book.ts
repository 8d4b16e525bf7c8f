import type { NaverAddressesSetting } from '../account/settings-record'

/** Where goods leave from, and where they are sent back to. The book holds other kinds too, which nobody needs here. */
export type NaverAddressType = 'RELEASE' | 'REFUND_OR_EXCHANGE'

/** One address of the seller's book in the center. */
export interface NaverAddress {
  id: number
  alias: string
  type: NaverAddressType
  address: string
  detailAddress?: string
  zipCode?: string
  phoneNumber1?: string
  overseas: boolean
}

export interface NaverAddressBookView {
  releaseAddresses: NaverAddress[]
  refundExchangeAddresses: NaverAddress[]
  /** The store's saved choice. The book may no longer hold it. */
  selection: NaverAddressesSetting
}

export interface NaverAddressSearchResult {
  totalCount: number
  /** Road name and parcel number: one of them may be empty. */
  items: { newAddress: string; oldAddress: string; zipCode: string }[]
}

/** The form of a new address. */
export interface NaverAddressInput {
  addressBookType: NaverAddressType
  alias: string
  /** As the search gave it: the road name, or the parcel number where there is none. */
  address: string
  jibunAddress?: string
  zipCode?: string
  detailAddress: string
  phone1: string
  phone2?: string
}

export interface CreatedNaverAddress {
  id: number
  addressBookType: NaverAddressType
}
