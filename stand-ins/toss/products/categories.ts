import type { TossOptionAxis, TossOptionTemplate } from '../../../shared/toss/options/option-template'

export interface Category {
  id: number
  /** From the top to the leaf. */
  names: readonly string[]
  isHide?: boolean
  isAdult?: boolean
  options: TossOptionTemplate
}

const axis = (id: number, key: string, formatType: string, more: object = {}): TossOptionAxis => ({
  id,
  key,
  isOneOfRequiredGroup: false,
  optionValueTemplate: { isOption: false, formatType, unitValues: [], valueCandidates: [], ...more },
})
const inGroup = (field: TossOptionAxis): TossOptionAxis => ({ ...field, isOneOfRequiredGroup: true })

export const COLOUR = axis(101, '색상', 'TEXT')
export const QUANTITY = axis(102, '수량', 'NUMBER', { unitValues: ['개', '세트'] })
const BUNDLE = axis(103, '개당 수량', 'NUMBER', { unitValues: ['개', '매', '종'] })
const SIZE = axis(104, '사이즈', 'DROPDOWN', { valueCandidates: ['소형', '중형', '대형', 'FREE'] })
const VOLUME = inGroup(axis(105, '용량', 'NUMBER', { unitValues: ['ml', 'L'] }))
const WEIGHT = inGroup(axis(106, '중량', 'NUMBER', { unitValues: ['g', 'kg'] }))
const NOTE = axis(107, '비고', 'TEXT', { isOption: true })

const fields = (...salesOptions: TossOptionAxis[]): TossOptionTemplate => ({
  salesOptions,
  selectOneSaleOptions: [],
})
const plain = fields(COLOUR, QUANTITY, NOTE)

type Row = [id: number, path: string, options?: TossOptionTemplate, more?: Partial<Category>]

const rows: readonly Row[] = [
  [14821, '가구/홈데코 > 가구 > 가구부속자재'],
  [16451, '가전/디지털 > TV/영상가전 > 블루레이/DVD/DivX > DVD'],
  [19769, '가전/디지털 > 컴퓨터/게임/SW > 노트북 > 노트북'],
  [24133, '생활용품 > 청소용품 > 걸레/밀대/청소포 > 밀대/청소포'],
  [24175, '생활용품 > 청소용품 > 청소솔/스틱'],
  [24661, '스포츠/레져 > 구기스포츠 > 하키 > 하키세트/용품'],
  [
    90101,
    '스포츠/레져 > 캠핑 > 취사용품 > 컵',
    { salesOptions: [COLOUR, QUANTITY], selectOneSaleOptions: [{ options: [VOLUME, WEIGHT] }] },
  ],
  [90102, '스포츠/레져 > 캠핑 > 취사용품 > 코펠'],
  [90201, '생활용품 > 수납/정리용품 > 바구니', fields(COLOUR, BUNDLE, QUANTITY)],
  [90202, '생활용품 > 수납/정리용품 > 리빙박스'],
  [90203, '생활용품 > 욕실용품 > 욕실선반'],
  [90204, '생활용품 > 주방용품 > 조리도구 > 집게', fields(COLOUR, BUNDLE, QUANTITY)],
  [90205, '문구/오피스 > 사무용품 > 독서대'],
  [90206, '반려/애완용품 > 고양이 > 고양이장난감', fields(COLOUR, BUNDLE, QUANTITY)],
  [90301, '가구/홈데코 > 인테리어소품 > 조명 > 스탠드'],
  [90401, '패션잡화 > 여행용품 > 여행파우치', fields(COLOUR, SIZE, QUANTITY)],
  [90402, '패션잡화 > 여행용품 > 네임택'],
  // Toss has moved these: the second one stands at the same path under a new number.
  [90501, '생활용품 > 생활잡화 > 우산', plain, { isHide: true }],
  [90502, '생활용품 > 생활잡화 > 우산'],
  [90601, '도서 > 취미/실용 > 요리'],
  [90602, '생활용품 > 성인용품 > 기타', plain, { isAdult: true }],
]

/** A part of the category tree. The real one has 9,300 leaves. */
export const categories: readonly Category[] = rows.map(([id, path, options = plain, more]) => ({
  id,
  names: path.split(' > '),
  options,
  ...more,
}))

export const categoryOf = (id: unknown): Category | undefined =>
  categories.find((category) => category.id === Number(id))

/** What Toss itself proposes for a product: the leaf whose name has most in common with it, or any. */
export function inferredCategory(productName: string): Category | undefined {
  const words = productName.split(/\s+/).filter((word) => word.length > 1)
  const isNamed = (name: string) => words.some((word) => name.includes(word) || word.includes(name))
  const score = ({ names }: Category) => names.slice(1).filter(isNamed).length
  return categories.filter(({ isHide }) => !isHide).toSorted((a, b) => score(b) - score(a))[0]
}
