import type { NaverAddressesSetting } from '../account/settings-record'

/**
 * The address from which goods are sent, and the one to which they are returned. The application ignores the other
 * kinds in the address book.
 */
export type NaverAddressType = 'RELEASE' | 'REFUND_OR_EXCHANGE'

/** An address in the seller's address book at the center. */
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
  /** The store's saved choice. The address book may no longer contain it. */
  selection: NaverAddressesSetting
}

export interface NaverAddressSearchResult {
  totalCount: number
  /** Road name address and parcel number address; one of them may be empty. */
  items: { newAddress: string; oldAddress: string; zipCode: string }[]
}

/** The form for a new address. */
export interface NaverAddressInput {
  addressBookType: NaverAddressType
  alias: string
  /** From the address search: the road name address, or the parcel number address if there is none. */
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
