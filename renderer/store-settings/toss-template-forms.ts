import { isIntegerBetween } from '../../shared/base/checks'
import { computeClaimFees } from '../../shared/products/sale-price'
import type { TossTemplateFormOptions } from '../../shared/toss/templates'
import { ask } from '../ui/bridge'
import { choice } from '../ui/choice'
import { element } from '../ui/elements'
import { checkbox, field } from '../ui/fields'
import { addressSearch, creationForm } from './creation-form'

interface FormParts {
  storeId: string
  isCurrent: () => boolean
  options: TossTemplateFormOptions
  /** The first template of its kind is the center's main one. */
  isFirst: boolean
  created: (id: number) => void
  cancel: () => void
}

const TERM = '상품 수령일로부터 7일 이내'
/** What `computeClaimFees` makes of the delivery fee of each product. */
export const RETURN_FEES =
  '* 코벨라가 등록하는 상품에는 양식의 반품·교환 배송비가 적용되지 않습니다. 반품은 상품 배송비 + 500원(무료배송은 3,500원), 교환은 그 두 배입니다.'
const ISLAND_FEE = 5000
const DELIVERY_FEE = '3000'

const isAmount = (value: number) => isIntegerBetween(value, 0, 1_000_000)

function amount(value: number | string) {
  const input = element('input')
  input.type = 'number'
  input.min = '0'
  input.max = '1000000'
  input.defaultValue = String(value)
  return input
}

function nameInput() {
  const input = element('input')
  input.defaultValue = '코벨라 기본'
  return input
}

function mainBox(isFirst: boolean) {
  const made = checkbox('센터 기본 양식으로 지정', isFirst)
  made.box.disabled = isFirst
  return made
}

const listOf = (options: readonly (readonly [text: string, value: number | string])[]) => {
  const list = element('select')
  for (const [text, value] of options) list.add(new Option(text, String(value)))
  return list
}

/** A new template for what sending costs. */
export function deliveryTemplateForm({
  storeId,
  isCurrent,
  options: { deliveryCompanies, blockedRegionPolicies },
  isFirst,
  islandFee = ISLAND_FEE,
  created,
  cancel,
}: FormParts & { islandFee?: number }): HTMLFormElement {
  const name = nameInput()
  const company = listOf(deliveryCompanies.map((one) => [one.name, one.id]))
  const usual = deliveryCompanies.find((one) => one.name.includes('CJ') || one.code === 'CJ')
  if (usual) company.value = String(usual.id)
  const days = amount(3)
  days.min = '1'
  days.max = '7'
  const type = listOf([
    ['무료 배송', 'FREE'],
    ['유료 배송', 'PAID'],
  ])
  type.value = 'PAID'
  const fee = amount(DELIVERY_FEE)
  type.addEventListener('change', () => {
    fee.disabled = type.value === 'FREE'
    if (fee.disabled) fee.value = '0'
    else if (!(Number(fee.value) > 0)) fee.value = DELIVERY_FEE
  })
  const policy = listOf(
    blockedRegionPolicies.map((one) => [
      `${one.name}${one.type === 'ALL_AVAILABLE' ? ' (전지역 가능)' : ''}`,
      one.policyId,
    ]),
  )
  const everywhere = blockedRegionPolicies.find((one) => one.type === 'ALL_AVAILABLE')
  if (everywhere) policy.value = String(everywhere.policyId)
  const [jeju, islands] = [amount(islandFee), amount(islandFee)]
  const main = mainBox(isFirst)

  return creationForm({
    title: '새 배송비 양식 만들기',
    where: '판매자센터',
    name: '배송비 양식',
    isCurrent,
    fields: [
      field('양식 이름', name),
      field('택배사', company),
      field('출고 준비일 (1~7일)', days),
      field('기본 배송비 유형', type),
      field('기본 배송비 (원)', fee),
      element('p', '* 상품별 기본 배송비는 상품 등록 시 각 상품 설정 값으로 반영됩니다.', 'muted small-text'),
      field('배송 불가 지역 정책', policy),
      field('제주 추가 배송비 (원)', jeju),
      field('도서산간 추가 배송비 (원)', islands),
      main.label,
    ],
    check() {
      if (name.value.trim() === '') return '양식 이름을 입력하세요.'
      if (!Number(company.value)) return '택배사를 선택하세요.'
      if (!isIntegerBetween(Number(days.value), 1, 7)) return '출고 준비일은 1~7일 사이의 정수로 입력하세요.'
      if (!isAmount(Number(fee.value))) return '배송비는 0원 이상 100만원 이하로 입력하세요.'
      return isAmount(Number(jeju.value)) && isAmount(Number(islands.value))
        ? undefined
        : '제주/도서산간 추가 배송비는 0원 이상 100만원 이하의 정수로 입력하세요.'
    },
    send: () =>
      kovela.stores.createTossDeliveryTemplate(storeId, {
        name: name.value.trim(),
        deliveryCompanyId: Number(company.value),
        preparationDays: Number(days.value),
        deliveryFeeType: type.value,
        deliveryFee: Number(fee.value),
        blockedRegionPolicyId: policy.value === '' ? undefined : Number(policy.value),
        jejuDeliveryFee: Number(jeju.value),
        islandsMountainsDeliveryFee: Number(islands.value),
        makeMain: main.box.checked,
      }),
    created: ({ deliveryTemplateId }) => created(deliveryTemplateId),
    cancel,
  })
}

/** A new template for where goods are returned to. */
export function returnTemplateForm({
  storeId,
  isCurrent,
  options: { existingReturnLocations: known },
  isFirst,
  created,
  cancel,
}: FormParts): HTMLFormElement {
  const name = nameInput()
  const term = element('input')
  term.defaultValue = TERM
  const standard = computeClaimFees(0)
  const [refund, exchange] = [amount(standard.returnShippingFee), amount(standard.exchangeShippingFee)]
  const main = mainBox(isFirst)

  const location = listOf(known.map(({ id, address }) => [`#${id}: ${address}`, id]))
  const place = addressSearch(async (keyword) => {
    const answer = await ask(kovela.stores.searchTossAddress(storeId, keyword))
    if (!answer.ok) return answer
    return { ok: true, data: answer.data.map(({ zipcode: zipCode, address }) => ({ zipCode, address })) }
  }, isCurrent)
  const isKnown = field('기존 반품지 선택', location)
  const isNew = element('div', undefined, 'new-place')
  isNew.append(...place.elements)
  let mode: 'known' | 'new' = 'known'
  const modes = choice(
    '반품지',
    'return-location',
    [
      ['known', '기존 반품지 선택'],
      ['new', '새 주소 입력'],
    ],
    showMode,
  )
  function showMode(next: 'known' | 'new') {
    mode = next
    modes.show(next)
    isKnown.hidden = next !== 'known'
    isNew.hidden = next !== 'new'
  }
  showMode(known.length > 0 ? 'known' : 'new')

  return creationForm({
    title: '새 교환반품 양식 만들기',
    where: '판매자센터',
    name: '교환반품 양식',
    isCurrent,
    fields: [
      field('양식 이름', name),
      ...(known.length > 0 ? [modes.element] : []),
      isKnown,
      isNew,
      field('반품 안내 문구', term),
      field('반품 배송비 (편도, 원)', refund),
      field('교환 배송비 (왕복, 원)', exchange),
      element('p', RETURN_FEES, 'muted small-text'),
      main.label,
    ],
    check() {
      if (name.value.trim() === '') return '양식 이름을 입력하세요.'
      if (!isAmount(Number(refund.value)) || !isAmount(Number(exchange.value))) {
        return '반품/교환 배송비는 0원 이상 100만원 이하의 정수로 입력하세요.'
      }
      if (mode === 'known') return Number(location.value) ? undefined : '반품지를 선택하세요.'
      const found = place.chosen()
      if (!found?.zipCode || !found.address) return '주소를 검색하여 선택하세요.'
      return place.detail() === '' ? '반품지 상세 주소를 입력하세요.' : undefined
    },
    send: () =>
      kovela.stores.createTossReturnTemplate(storeId, {
        name: name.value.trim(),
        returnLocation:
          mode === 'known'
            ? { existingId: Number(location.value) }
            : { ...place.chosen(), detailAddress: place.detail() },
        applicationTerm: term.value.trim() || TERM,
        refundFee: Number(refund.value),
        exchangeFee: Number(exchange.value),
        makeMain: main.box.checked,
      }),
    created: ({ exchangeRefundTemplateId }) => created(exchangeRefundTemplateId),
    cancel,
  })
}
