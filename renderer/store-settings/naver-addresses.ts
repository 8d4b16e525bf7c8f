import type { NaverAddressesSetting } from '../../shared/account/settings-record'
import type {
  NaverAddress,
  NaverAddressBookView,
  NaverAddressInput,
  NaverAddressType,
} from '../../shared/smartstore/address-book'
import { ask } from '../ui/bridge'
import { toast } from '../ui/dialogs/toast'
import { button, element } from '../ui/elements'
import { field } from '../ui/fields'
import {
  type CenterSection,
  type CenterSectionParts,
  centerSection,
  choiceList,
  dropLost,
  emptyBox,
  type SectionState,
  warningLine,
} from './center-draft'
import { addressSearch, creationForm, type FoundAddress } from './creation-form'

const kinds = {
  RELEASE: { label: '출고지', key: 'releaseAddressId', example: '예: 본사 출고지' },
  REFUND_OR_EXCHANGE: { label: '반품·교환지', key: 'returnAddressId', example: '예: 본사 반품지' },
} as const satisfies Record<NaverAddressType, unknown>

type Book = SectionState<NaverAddressBookView, NaverAddressesSetting>

const isComplete = ({ releaseAddressId, returnAddressId }: NaverAddressesSetting) =>
  releaseAddressId !== undefined && returnAddressId !== undefined

/** From where a SmartStore store sends its goods, and where they are returned to. */
export const naverAddresses = (parts: CenterSectionParts): CenterSection =>
  centerSection<NaverAddressBookView, NaverAddressesSetting>(
    parts,
    {
      id: 'naver-addresses',
      title: '스마트스토어 출고지·반품지',
      intro:
        "스마트스토어센터 주소록에서 이 스토어 상품의 출고지와 반품·교환지를 고른 뒤 화면 아래 저장 버튼을 누르세요. 맞는 주소가 없으면 목록 맨 아래 '+ 새 … 만들기'로 만드세요. 해외배송 스토어는 해외 주소를 고르세요. 두 칸을 모두 고르지 않으면 상품 등록이 멈춥니다.",
      reloadTitle: '스마트스토어센터에서 주소록을 다시 읽습니다 (센터에서 주소를 직접 고쳤을 때)',
      center: '스마트스토어센터',
      what: '주소록을',
      read: () => kovela.stores.naverAddresses(parts.storeId),
      choiceIn: ({ selection }) => selection,
      counted: ({ releaseAddresses, refundExchangeAddresses }) =>
        `출고지 ${releaseAddresses.length}개 · 반품/교환지 ${refundExchangeAddresses.length}개`,
      fields: ({ releaseAddressId, returnAddressId }) => [releaseAddressId, returnAddressId],
      draw: (view, state) => addressLists(view, state, parts),
      send: (draft) => kovela.stores.saveNaverAddresses(parts.storeId, draft),
      isComplete,
    },
    {},
  )

function addressLists(view: NaverAddressBookView, state: Book, parts: CenterSectionParts): HTMLElement[] {
  const lists = { RELEASE: view.releaseAddresses, REFUND_OR_EXCHANGE: view.refundExchangeAddresses }
  const types = ['RELEASE', 'REFUND_OR_EXCHANGE'] as const
  const create = (type: NaverAddressType) => state.showForm(newAddress(type, state, parts))
  const [empty] = types.filter((type) => lists[type].length === 0)
  if (empty) {
    const missing = types
      .filter((type) => lists[type].length === 0)
      .map((type) => kinds[type].label)
      .join('와 ')
    const make = button(`새 ${missing} 만들기`, () => create(empty))
    return [
      emptyBox(
        `스마트스토어센터 주소록에 등록된 ${missing}가 없습니다. 상품을 등록하려면 새 주소를 만들어야 합니다.`,
        make,
      ),
    ]
  }

  return types.flatMap((type) => {
    const { label, key } = kinds[type]
    const lost = dropLost(
      state,
      key,
      lists[type].map(({ id }) => id),
    )
    const warning = warningLine(`저장된 주소(#${lost})를 센터 주소록에서 찾지 못했습니다. 다시 고르세요.`)
    const list = choiceList({
      label,
      placeholder: '— 주소를 고르세요 —',
      items: lists[type].map((address) => ({ value: address.id, text: addressText(address) })),
      chosen: state.draft[key],
      createLabel: `+ 새 ${label} 만들기`,
      create: () => create(type),
      choose(id) {
        state.choose({ [key]: id })
        warning.remove()
      },
    })
    return lost === undefined ? [list] : [list, warning]
  })
}

const addressText = ({ alias, address, detailAddress }: NaverAddress) =>
  `${alias} · ${address}${detailAddress ? ` ${detailAddress}` : ''}`

interface Found extends FoundAddress {
  parcel: string
}

function newAddress(
  type: NaverAddressType,
  state: Book,
  { storeId, isCurrent, onSavedChange }: CenterSectionParts,
) {
  const { label, key, example } = kinds[type]
  const alias = element('input')
  alias.maxLength = 12
  alias.placeholder = example
  const place = addressSearch<Found>(async (keyword) => {
    const answer = await ask(kovela.stores.searchNaverAddress(storeId, keyword))
    if (!answer.ok) return answer
    const data = answer.data.items.map(({ newAddress: road, oldAddress: parcel, zipCode }) => ({
      address: road || parcel,
      parcel,
      zipCode,
    }))
    return { ok: true, data }
  }, isCurrent)
  const phones = [element('input'), element('input')] as const
  for (const phone of phones) phone.inputMode = 'tel'
  const digits = phones.map((phone) => () => phone.value.replaceAll(/[\s-]/g, ''))
  const [first, second] = [digits[0] ?? String, digits[1] ?? String]

  return creationForm({
    title: `새 ${label} 만들기`,
    where: '판매자센터',
    name: '주소',
    isCurrent,
    fields: [
      field('별칭 (2~12자, 센터 주소록에 보이는 이름)', alias),
      ...place.elements,
      field('연락처1 (숫자만, 필수)', phones[0]),
      field('연락처2 (선택)', phones[1]),
    ],
    check() {
      const length = alias.value.trim().length
      if (length < 2 || length > 12) return '별칭은 2~12자로 입력하세요.'
      if (!place.chosen()?.address) return '주소를 검색해서 선택하세요.'
      if (place.detail() === '') return '상세 주소를 입력하세요.'
      if (!/^\d{9,11}$/.test(first())) return '연락처1은 숫자만 9~11자리로 입력하세요.'
      return /^(\d{9,11})?$/.test(second()) ? undefined : '연락처2는 숫자만 9~11자리로 입력하세요.'
    },
    send() {
      const found = place.chosen()
      const input: NaverAddressInput = {
        addressBookType: type,
        alias: alias.value.trim(),
        address: found?.address ?? '',
        jibunAddress: found?.parcel || undefined,
        zipCode: found?.zipCode || undefined,
        detailAddress: place.detail(),
        phone1: first(),
        phone2: second() || undefined,
      }
      return kovela.stores.createNaverAddressBook(storeId, input)
    },
    created({ id }) {
      toast({ ok: true, data: undefined }, '새 주소를 추가하고 선택했습니다.')
      // The store has it already. Should reading the center fail now, the next save must not bring the old one back.
      state.takeSaved({ [key]: id })
      onSavedChange(isComplete(state.base))
      void state.reload()
    },
    cancel: state.show,
  })
}
