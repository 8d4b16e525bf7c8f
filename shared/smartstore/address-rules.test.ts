/*
 * Covers both directions of the address rules: a seller's form that becomes a new entry for the
 * center, and the center's records that become the page's view and the address fields of a
 * product. The cases start from one valid form and one valid record and change single fields, so
 * each shows the effect of that change.
 */
import { expect, test } from 'vitest'
import {
  buildNaverAddressBookView,
  chosenNaverAddresses,
  claimAddressSelection,
  foundAddresses,
  naverAddressBookBody,
  naverAddressInfoBody,
  toEntry,
  validateNaverAddressInput,
} from './address-rules'

const form = {
  addressBookType: 'RELEASE',
  alias: ' 새 창고 ',
  address: '가온로 1',
  detailAddress: ' 2층 ',
  phone1: '070-0000 0100',
}
const record = {
  id: 7,
  accountNo: 3,
  alias: '창고',
  addressBookType: 'RELEASE',
  addressInfo: { address: '가온로 1', fullAddressInfo: '가온로 1 2층', zipCode: '99001' },
  phoneNumber1: { phoneNo: '0700000100' },
}

// The fullwidth digits are refused because \d matches ASCII digits only. A blank phone2 counts as
// filled in, unlike an empty one, and so fails.
test.each([
  [null, '입력값이 올바르지 않습니다.'],
  [{ addressBookType: 'GENERAL' }, '주소 종류는 출고지 또는 반품·교환지여야 합니다.'],
  [{ alias: ' 가 ' }, '주소 별칭은 2~12자로 입력하세요.'],
  [{ alias: '가'.repeat(13) }, '주소 별칭은 2~12자로 입력하세요.'],
  [{ address: ' ' }, '주소를 검색해서 선택하세요.'],
  [{ detailAddress: 7 }, '상세 주소를 입력하세요.'],
  [{ phone1: '01234567' }, '연락처1은 숫자만 9~11자리로 입력하세요.'],
  [{ phone1: '０７００００００１００' }, '연락처1은 숫자만 9~11자리로 입력하세요.'],
  [{ phone2: ' ' }, '연락처2는 숫자만 9~11자리로 입력하세요.'],
])('a form with %j is refused with its first fault', (fault, message) => {
  // The fault is spread over a valid form, so nothing else can fail first. null is passed on as it
  // is, to stand for a missing form.
  expect(() => validateNaverAddressInput(fault && { ...form, ...fault })).toThrow(message)
})

test('a new entry joins what the form, the search and the empty entry tell', () => {
  const input = validateNaverAddressInput({ ...form, phone2: '', zipCode: '11111' })
  // The search result has a zipCode but no road name code. So 99001 stays as zipCode, and the
  // form's 11111 fills the two newer fields.
  const place = naverAddressInfoBody({ address: '가온로 1', zipCode: '99001', latitude: '0' }, input)
  const phoneNumber2 = { countryCode: 'KOR', phoneNo: null }
  const empty = {
    id: null,
    addressInfo: { overseas: true, kept: 1 },
    phoneNumber1: { kept: 2 },
    phoneNumber2,
  }
  // phone2 was empty in the form, so the entry keeps the phoneNumber2 it came with.
  expect(naverAddressBookBody(empty, 3, input, place)).toEqual({
    id: null,
    accountNo: 3,
    alias: '새 창고',
    addressBookType: 'RELEASE',
    addressInfo: {
      kept: 1,
      overseas: false,
      address: '가온로 1',
      roadNameAddress: '가온로 1',
      latitude: '0',
      detailAddress: '2층',
      zipCode: '99001',
      newZipCode: '11111',
      roadNameZipCode: '11111',
    },
    phoneNumber1: { kept: 2, countryCode: 'KOR', phoneNo: '07000000100' },
    phoneNumber2,
  })
  expect(() => naverAddressInfoBody({ address: '가온로 1' }, { ...input, zipCode: undefined })).toThrow(
    '우편번호를 찾지 못했습니다',
  )
})

test('only addresses to ship from and to return to are shown, without the account', () => {
  // toEntry drops the second record for its kind and the third because its id is a text.
  const entries = [record, { ...record, id: 8, addressBookType: 'GENERAL' }, { ...record, id: '9' }]
    .map(toEntry)
    .filter((entry) => entry !== undefined)
  expect(buildNaverAddressBookView(entries, { returnAddressId: 5 })).toEqual({
    releaseAddresses: [
      {
        id: 7,
        alias: '창고',
        type: 'RELEASE',
        address: '가온로 1',
        zipCode: '99001',
        phoneNumber1: '0700000100',
        overseas: false,
      },
    ],
    refundExchangeAddresses: [],
    selection: { returnAddressId: 5 },
  })
  // The id is the chosen one, but the address is of the other kind.
  expect(claimAddressSelection({ releaseAddressId: 7, returnAddressId: 7 }, entries)).toEqual({
    shippingAddressId: 7,
    shippingAddress: {
      accountNo: 3,
      addressInfo: { fullAddressInfo: '가온로 1 2층' },
      addressType: 'RELEASE',
      alias: '창고',
      id: 7,
      isOverseas: false,
    },
    returnAddressId: 7,
  })
  expect(claimAddressSelection({}, entries)).toBeUndefined()
})

// 2 ** 53 is one above the largest safe integer. null is refused too; only a missing id means that
// nothing is chosen.
test.each([0, 1.5, '7', null, 2 ** 53])('%j is no address to choose', (id) => {
  expect(() => chosenNaverAddresses({ releaseAddressId: id })).toThrow('유효한 출고지를 고르세요.')
  expect(() => chosenNaverAddresses({ returnAddressId: id })).toThrow('유효한 반품·교환지를 고르세요.')
})

test('a search result without an address is left out', () => {
  const items = [{ oldAddress: '가온동 1', zipCode: '99001' }, { roadZipcode: '99002' }]
  const found = [{ newAddress: '', oldAddress: '가온동 1', zipCode: '99001' }]
  expect(foundAddresses({ items })).toEqual({ totalCount: 1, items: found })
  // The center's own total wins over the number of listed items. Without it, the items left after
  // filtering are counted.
  expect(foundAddresses({ items, totalCount: 30 }).totalCount).toBe(30)
  expect(foundAddresses(undefined)).toEqual({ totalCount: 0, items: [] })
})
