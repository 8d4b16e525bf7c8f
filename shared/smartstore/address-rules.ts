/*
 * Translates between the center's address records and the forms the application uses, without
 * sending requests itself. For reading, toEntry narrows a raw record to an entry; from entries
 * come the view for the page and, with the saved ids, the address fields of a product. For a new
 * address the order matters: validateNaverAddressInput checks the form, naverAddressInfoBody joins
 * it with the address that was found, and naverAddressBookBody puts the result into the center's
 * empty entry. The last two rely on the checked input and don't test it again.
 */
import { normalizeNaverAddressesSetting } from '../account/center-setup'
import { isIntegerBetween, isRecord, recordOf } from '../base/checks'
import type { NaverAddressesSetting } from '../account/settings-record'
import type {
  NaverAddress,
  NaverAddressBookView,
  NaverAddressInput,
  NaverAddressSearchResult,
  NaverAddressType,
} from './address-book'
import { firstText, recordsIn } from './center-values'

/**
 * The two extra fields are needed for products, and the view for the page drops them. accountNo is
 * passed on unread, hence unknown.
 */
export interface NaverAddressEntry extends NaverAddress {
  accountNo: unknown
  fullAddressInfo?: string
}

/** An address in the format of the center's product form. */
interface DisplayedAddress {
  accountNo: unknown
  addressInfo: { fullAddressInfo?: string }
  addressType: NaverAddressType
  alias: string
  id: number
  isOverseas: boolean
}

/**
 * The store's chosen addresses in the format of its products. Without `shippingAddress` or `returnAddress` the center
 * looks the address up by its id.
 */
export interface ClaimAddressSelection {
  shippingAddressId?: number
  shippingAddress?: DisplayedAddress
  returnAddressId?: number
  returnAddress?: DisplayedAddress
}

/** Returns undefined for anything but an address of the two kinds that we use. */
export function toEntry(address: unknown): NaverAddressEntry | undefined {
  if (!isRecord(address) || !isAddressId(address.id)) return undefined
  const { id, accountNo, addressBookType: type } = address
  if (!isAddressType(type)) return undefined
  const info = recordOf(address.addressInfo)
  // A missing alias or address becomes an empty text, while the optional fields stay undefined.
  // The road name address is preferred, then the plain one, then the full one.
  return {
    id,
    accountNo,
    alias: firstText(address.alias) ?? '',
    type,
    overseas: info.overseas === true,
    address: firstText(info.roadNameAddress, info.address, info.fullAddressInfo) ?? '',
    detailAddress: firstText(info.detailAddress),
    zipCode: firstText(info.roadNameZipCode, info.zipCode),
    fullAddressInfo: firstText(info.fullAddressInfo),
    phoneNumber1: firstText(recordOf(address.phoneNumber1).phoneNo),
  }
}

export function buildNaverAddressBookView(
  entries: readonly NaverAddressEntry[],
  selection: NaverAddressesSetting = {},
): NaverAddressBookView {
  const ofType = (type: NaverAddressType): NaverAddress[] =>
    entries
      .filter((entry) => entry.type === type)
      .map(({ accountNo: _account, fullAddressInfo: _full, ...address }) => address)
  return {
    releaseAddresses: ofType('RELEASE'),
    refundExchangeAddresses: ofType('REFUND_OR_EXCHANGE'),
    selection,
  }
}

/** Reads the results of the center's address search. */
export function foundAddresses(answer: unknown): NaverAddressSearchResult {
  const { items: found, totalCount } = recordOf(answer)
  const items = recordsIn(found)
    .map(({ newAddress, oldAddress, roadZipcode, zipcode, zipCode }) => ({
      newAddress: firstText(newAddress) ?? '',
      oldAddress: firstText(oldAddress) ?? '',
      zipCode: firstText(roadZipcode, zipcode, zipCode) ?? '',
    }))
    .filter(({ newAddress, oldAddress }) => newAddress || oldAddress)
  // Falls back to the number of items that are left after those without an address are dropped.
  return { totalCount: Number(totalCount ?? items.length), items }
}

/**
 * Checks the choice that the page wants to save; empty if nothing is chosen. The messages of its errors are for the
 * seller.
 */
export function chosenNaverAddresses(selection: unknown): NaverAddressesSetting {
  const { releaseAddressId, returnAddressId } = recordOf(selection)
  // undefined means that nothing is chosen and is allowed; null, 0 or '7' is not.
  const isChoice = (id: unknown) => id === undefined || isAddressId(id)
  if (!isChoice(releaseAddressId)) throw new Error('유효한 출고지를 고르세요.')
  if (!isChoice(returnAddressId)) throw new Error('유효한 반품·교환지를 고르세요.')
  return normalizeNaverAddressesSetting(selection) ?? {}
}

/**
 * Checks the form for a new address, trims its texts and removes hyphens from its phone numbers. Throws at the first
 * error.
 */
export function validateNaverAddressInput(input: unknown): NaverAddressInput {
  if (!isRecord(input)) throw new Error('입력값이 올바르지 않습니다.')
  const { addressBookType } = input
  if (!isAddressType(addressBookType)) throw new Error('주소 종류는 출고지 또는 반품·교환지여야 합니다.')
  const alias = trimmed(input.alias)
  // The length is taken after trimming, so ' 가 ' counts as one character and is refused.
  if (alias.length < 2 || alias.length > 12) throw new Error('주소 별칭은 2~12자로 입력하세요.')
  const address = trimmed(input.address)
  if (address === '') throw new Error('주소를 검색해서 선택하세요.')
  const detailAddress = trimmed(input.detailAddress)
  if (detailAddress === '') throw new Error('상세 주소를 입력하세요.')
  const phone1 = phoneNumber(input.phone1)
  if (phone1 === undefined) throw new Error('연락처1은 숫자만 9~11자리로 입력하세요.')
  // phoneNumber returns undefined both for a missing number and for a wrong one. This tells them
  // apart, so that the second phone can be left empty but not filled in wrongly.
  const hasSecond = input.phone2 !== undefined && input.phone2 !== null && input.phone2 !== ''
  const phone2 = phoneNumber(input.phone2)
  if (hasSecond && phone2 === undefined) throw new Error('연락처2는 숫자만 9~11자리로 입력하세요.')
  const jibunAddress = firstText(input.jibunAddress)
  const zipCode = trimmed(input.zipCode) || undefined
  return { addressBookType, alias, address, jibunAddress, zipCode, detailAddress, phone1, phone2 }
}

/** Makes the address part of a new entry from what the center knows about the address. */
export function naverAddressInfoBody(found: Record<string, unknown>, input: NaverAddressInput) {
  // The form's code is used only where the search result has no road name code.
  const roadZip = firstText(found.newZipCode, found.roadNameZipCode, input.zipCode)
  // The old code comes last. With a found zipCode of 99001 and 11111 from the form, zipCode is
  // 99001 and the two road name fields are 11111; without the form's code all three would be
  // 99001.
  const zipCode = firstText(found.zipCode, roadZip, found.oldZipCode)
  if (zipCode === undefined) {
    throw new Error('선택한 주소의 우편번호를 찾지 못했습니다. 주소를 다시 검색해서 고르세요.')
  }
  // The found fields go first so that those below replace them. `overseas` is therefore false
  // whatever the search said.
  return {
    ...found,
    overseas: false,
    detailAddress: input.detailAddress,
    roadNameAddress: found.roadNameAddress ?? found.address,
    jibunAddress: found.jibunAddress ?? input.jibunAddress,
    zipCode,
    newZipCode: roadZip ?? zipCode,
    roadNameZipCode: roadZip ?? zipCode,
  }
}

/** Fills in the empty entry that the center provides. */
export function naverAddressBookBody(
  empty: unknown,
  accountNo: unknown,
  { alias, addressBookType, phone1, phone2 }: NaverAddressInput,
  addressInfo: Record<string, unknown>,
) {
  const base = recordOf(empty)
  // Keeps what the empty entry has for the phone, and sets the country only where it has none.
  const phone = (old: unknown, phoneNo: string) => {
    const number = recordOf(old)
    return { ...number, countryCode: number.countryCode || 'KOR', phoneNo }
  }
  // The empty entry goes first, so its id and other defaults survive unless they are set here.
  // addressInfo is merged one level deeper for the same reason: replacing it whole would lose the
  // defaults inside it. Without a phone2, the entry's own phoneNumber2 stays untouched.
  return {
    ...base,
    accountNo,
    alias,
    addressBookType,
    addressInfo: { ...recordOf(base.addressInfo), ...addressInfo },
    phoneNumber1: phone(base.phoneNumber1, phone1),
    ...(phone2 && { phoneNumber2: phone(base.phoneNumber2, phone2) }),
  }
}

export function claimAddressSelection(
  { releaseAddressId, returnAddressId }: NaverAddressesSetting = {},
  entries: readonly NaverAddressEntry[] = [],
): ClaimAddressSelection | undefined {
  // Tells "nothing chosen" apart from a choice whose address is not among the entries, which still
  // returns its id.
  if (releaseAddressId === undefined && returnAddressId === undefined) return undefined
  const displayed = (type: NaverAddressType, chosen: number) => {
    // The kind must match as well as the id. An id saved for returns that belongs to a RELEASE
    // address finds nothing, and only the id is passed on.
    const entry = entries.find((other) => other.type === type && other.id === chosen)
    if (entry === undefined) return undefined
    const { id, accountNo, alias, fullAddressInfo, overseas } = entry
    return {
      accountNo,
      addressInfo: { fullAddressInfo },
      addressType: type,
      alias,
      id,
      isOverseas: overseas,
    }
  }
  const shippingAddress = releaseAddressId && displayed('RELEASE', releaseAddressId)
  const returnAddress = returnAddressId && displayed('REFUND_OR_EXCHANGE', returnAddressId)
  // Leaves out keys instead of setting them to undefined. Testing for truthiness loses no valid
  // id, since ids start at 1.
  return {
    ...(releaseAddressId && { shippingAddressId: releaseAddressId }),
    ...(shippingAddress && { shippingAddress }),
    ...(returnAddressId && { returnAddressId }),
    ...(returnAddress && { returnAddress }),
  }
}

const isAddressType = (value: unknown): value is NaverAddressType =>
  value === 'RELEASE' || value === 'REFUND_OR_EXCHANGE'

/**
 * Above this limit neighbouring integers can share one value, so an id could point to another
 * address.
 */
const isAddressId = (value: unknown): value is number => isIntegerBetween(value, 1, Number.MAX_SAFE_INTEGER)

const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

function phoneNumber(value: unknown): string | undefined {
  // '070-0000 0100' becomes '07000000100', which has 11 digits. Other signs, such as a plus or
  // brackets, are kept and make the number fail.
  const digits = typeof value === 'string' ? value.replaceAll(/[\s-]/g, '') : ''
  return /^\d{9,11}$/.test(digits) ? digits : undefined
}
