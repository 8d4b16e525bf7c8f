import type { TossOptionAxis } from '../../../shared/toss/options/option-template'
import { FILES } from '../hosts'
import { categoryOf, type Category } from './categories'
import type { Item, ProductForm } from './product'

const MOST_ITEMS = 300
const MOST_THUMBNAILS = 10

const isWhole = (amount: unknown, least: number) => Number.isInteger(amount) && Number(amount) >= least

/** Why Toss refuses a product at once, whether it is new or changed. */
export function mistakeIn(form: Partial<ProductForm>): string | undefined {
  const { productName, items = [], productThumbnails = [], deliveryPolicy, exchangeReturnPolicy } = form
  const category = categoryOf(form.leafCategoryId)
  if (category === undefined || category.isHide) return '사용할 수 없는 카테고리입니다.'
  const checks: [boolean, string][] = [
    [!productName?.trim() || productName.length > 100, '상품명을 확인해 주세요.'],
    [!form.productManagementCode, '상품관리코드를 입력해 주세요.'],
    [
      productThumbnails.length === 0 || productThumbnails.length > MOST_THUMBNAILS,
      `대표 이미지는 1~${MOST_THUMBNAILS}개까지 등록할 수 있습니다.`,
    ],
    [
      productThumbnails.some(({ productThumbnailUrl: url }) => !url?.startsWith(`${FILES}/`)),
      '업로드한 이미지만 사용할 수 있습니다.',
    ],
    [typeof form.productDescriptionHtml?.html !== 'string', '상세 설명을 입력해 주세요.'],
    [!isWhole(deliveryPolicy?.deliveryBlockedRegionPolicyId, 1), '배송 불가 지역 정책을 선택해 주세요.'],
    [!('deliveryLocationId' in Object(deliveryPolicy)), 'deliveryLocationId 값을 확인해 주세요.'],
    [!isWhole(exchangeReturnPolicy?.exchangeRefundLocationId, 1), '반품지를 선택해 주세요.'],
    [!form.productMandatoryNotice?.mandatoryNoticeCode, '상품정보제공고시를 입력해 주세요.'],
    [!Array.isArray(form.searchTags), '검색 태그를 확인해 주세요.'],
    [items.length === 0 || items.length > MOST_ITEMS, `옵션은 1~${MOST_ITEMS}개까지 등록할 수 있습니다.`],
    [items.filter(({ isMainOption }) => isMainOption).length > 1, '대표 옵션은 하나만 선택할 수 있습니다.'],
  ]
  const mistake = checks.find(([isMistake]) => isMistake)?.[1]
  return mistake ?? itemMistake(items, category)
}

function itemMistake(items: readonly Item[], category: Category): string | undefined {
  const known = new Set<string>()
  for (const item of items) {
    const { originPrice, regularSalePrice, quantity } = item
    if (!isWhole(regularSalePrice, 10) || !isWhole(originPrice, regularSalePrice)) {
      return '판매가를 확인해 주세요.'
    }
    if (!isWhole(quantity, 0)) return '재고를 확인해 주세요.'
    const missing = optionMistake(item, category)
    if (missing !== undefined) return missing
    const signature = JSON.stringify(item.salesOptions.toSorted((a, b) => a.salesOptionId - b.salesOptionId))
    if (known.has(signature)) return '중복된 옵션이 있습니다.'
    known.add(signature)
  }
  return undefined
}

function optionMistake({ salesOptions }: Item, { options }: Category): string | undefined {
  const given = new Map(
    salesOptions.map(({ salesOptionId, salesOptionValue }) => [salesOptionId, salesOptionValue]),
  )
  const isRight = (field: TossOptionAxis) => {
    const { formatType, unitValues, valueCandidates } = field.optionValueTemplate
    const value = given.get(field.id)
    if (value?.type !== formatType) return false
    if (value.type === 'NUMBER') return value.value > 0 && unitValues?.includes(value.unitValue ?? '')
    return value.type === 'DROPDOWN' ? valueCandidates?.includes(value.value) : value.value.trim() !== ''
  }
  const wanted = options.salesOptions.filter(
    (field) => field.optionValueTemplate.isOption !== true || given.has(field.id),
  )
  const wrong = wanted.find((field) => !isRight(field))
  if (wrong !== undefined) return `구매옵션 '${wrong.key}' 값을 확인해 주세요.`
  const groups = options.selectOneSaleOptions.map((group) => group.options.filter(({ id }) => given.has(id)))
  if (!groups.every((filled) => filled.length === 1 && filled.every(isRight))) {
    return '택1 구매옵션을 확인해 주세요.'
  }
  const known = [...wanted, ...groups.flat()].map(({ id }) => id)
  return given.size === known.length ? undefined : '카테고리에 없는 구매옵션입니다.'
}
