import type { NaverAddressBookView, NaverAddress } from '../../shared/smartstore/address-book'
import type { St11AddressBookView } from '../../shared/st11/address-book'
import type { TossTemplatesView } from '../../shared/toss/templates'
import type { SomeHandlers } from './fake-backend'

const address = (id: number, alias: string, type: NaverAddress['type']): NaverAddress => ({
  id,
  alias,
  type,
  address: '가온특별시 나래구 다솜로 12',
  detailAddress: `${id}층`,
  overseas: false,
})

export const someAddressBook = (): NaverAddressBookView => ({
  releaseAddresses: [address(11, '본사 출고지', 'RELEASE'), address(12, '제2창고', 'RELEASE')],
  refundExchangeAddresses: [address(21, '본사 반품지', 'REFUND_OR_EXCHANGE')],
  selection: { releaseAddressId: 11, returnAddressId: 21 },
})

const officeAddress = { address: '누리광역시 라온구 별하로 140', isDefault: true }

const someSellerOffice = (): St11AddressBookView => ({
  outbound: [{ seq: 11, name: '본사 창고', ...officeAddress }],
  inbound: [{ seq: 12, name: '반품 창고', ...officeAddress }],
  sendCloseTemplates: [{ prdInfoTmpltNo: 7001, prdInfoTmpltNm: '기본 발송', sendCompletionTerm: 3 }],
  selection: {
    sendAddressSeq: 11,
    returnAddressSeq: 12,
    sendCloseTemplateNo: 7001,
    returnFee: 3000,
    exchangeFee: 6000,
  },
  fees: { returnFee: 3000, exchangeFee: 6000 },
})

const someTossTemplates = (): TossTemplatesView => ({
  delivery: [
    {
      id: 31,
      name: '기본 배송',
      isMain: true,
      deliveryCompanyName: 'CJ대한통운',
      preparationDays: 3,
      jejuDeliveryFee: 5000,
      islandsMountainsDeliveryFee: 5000,
      problems: [],
    },
    {
      id: 32,
      name: '느린 배송',
      isMain: false,
      preparationDays: 9,
      problems: ['출고 준비일이 7일을 넘습니다'],
    },
  ],
  returns: [
    { id: 41, name: '기본 반품', isMain: true, locationAddress: '달빛도 이든시 포롱로 51', problems: [] },
  ],
  selection: { deliveryTemplateId: 31, exchangeRefundTemplateId: 41 },
})

/** What the marketplaces' centers offer for shipping. */
export const centerSetupHandlers: SomeHandlers['stores'] = {
  naverAddresses: someAddressBook,
  saveNaverAddresses: () => ({}),
  searchNaverAddress: () => ({
    totalCount: 1,
    items: [
      { newAddress: '해온도 도담시 윤슬로 302', oldAddress: '해온도 도담시 윤슬동 1204', zipCode: '99415' },
    ],
  }),
  createNaverAddressBook: () => ({ id: 13, addressBookType: 'RELEASE' }),
  st11Addresses: someSellerOffice,
  saveSt11Addresses: () => someSellerOffice().selection,
  openSt11AddressBook: () => {},
  createSt11SendCloseTemplate: () => 7002,
  tossTemplates: someTossTemplates,
  saveTossTemplates: () => ({}),
  searchTossAddress: () => [{ zipcode: '99603', address: '달빛도 이든시 포롱로 51' }],
  tossTemplateFormOptions: () => ({
    deliveryCompanies: [{ id: 1, name: 'CJ대한통운', code: 'CJ' }],
    blockedRegionPolicies: [{ policyId: 5, name: '전국', type: 'ALL_AVAILABLE' }],
    existingReturnLocations: [{ id: 8, address: '달빛도 이든시 포롱로 51' }],
  }),
  createTossDeliveryTemplate: () => ({ deliveryTemplateId: 33 }),
  createTossReturnTemplate: () => ({ exchangeRefundTemplateId: 42 }),
}
