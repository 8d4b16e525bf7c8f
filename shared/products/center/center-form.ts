import { isRecord, recordOf } from '../../base/checks'
import type { OptionZeroResult, SoldOutOption } from './center-product'
import { hasCode, OptionPairs } from './option-pairs'
import { immediateDiscount, withinExtraRange } from '../sale-price'
import { withoutPrefix } from '../seller-code'

/*
 * The form with which the SmartStore center edits a product. It comes and goes whole: a save replaces everything, so a
 * rule changes its own copy, leaves the fields that it does not know as they are, and returns what to save. Applied to
 * what it has saved, a rule changes nothing. That is how every save is proven.
 */

export const FORMAT_ERROR = '센터 상품 정보 형식이 바뀌었습니다'

export type Fields = Record<string, unknown>

export interface CenterForm extends Fields {
  product: Fields
}

/** What a save sends. */
export interface SaveBody {
  product: Fields
  savedTemplate: object
  singleChannelProductMap: unknown
}

/** An option as the center sells it: one combination of values. */
export interface CombinationRow extends Fields {
  stockQuantity: number
}

export interface Edited {
  body: SaveBody
  /** Whether there is anything to save. */
  changed: boolean
}

export const formatError = () => new Error(FORMAT_ERROR)

export const isNumber = (value: unknown): value is number => Number.isFinite(value)

const isForm = (form: unknown): form is CenterForm => isRecord(form) && isRecord(form.product)

/** Returns a copy to edit. Throws when it is no form. */
export function stockForm(form: unknown): CenterForm {
  const copy: unknown = JSON.parse(JSON.stringify(form ?? null))
  if (!isForm(copy)) throw formatError()
  return copy
}

/** A form comes with more than may be sent back. */
export const bodyOf = ({ product, singleChannelProductMap }: CenterForm): SaveBody => ({
  product,
  savedTemplate: {},
  singleChannelProductMap,
})

/** Saves the product as it was read. */
export const saveBody = (form: unknown): SaveBody => bodyOf(stockForm(form))

export function optionInfo({ detailAttribute }: Fields): Fields | undefined {
  const info = isRecord(detailAttribute) ? detailAttribute.optionInfo : undefined
  return isRecord(info) ? info : undefined
}

export const hasOptions = (product: Fields): boolean => optionInfo(product)?.optionUsable === true

export function combinations(rows: unknown): CombinationRow[] {
  const isRow = (row: unknown): row is CombinationRow => isRecord(row) && isNumber(row.stockQuantity)
  if (!Array.isArray(rows) || !rows.every(isRow)) throw formatError()
  return rows
}

/**
 * Sets the sale price, and returns whether that has changed the product. Registration gives it a discount in won, and adds
 * the delivery fee when the store has moved that into the price. What is left beside the usual discount is taken for that
 * fee, and stays.
 */
export function setSalePrice(product: Fields, to: number): boolean {
  const { salePrice: from } = product
  if (!isNumber(from)) throw formatError()
  const policy = recordOf(product.customerBenefit).immediateDiscountPolicy
  let isChanged = from !== to
  if (
    isRecord(policy) &&
    isRecord(policy.discountMethod) &&
    policy.discountMethod.discountUnitType === 'WON'
  ) {
    const { value: present } = policy.discountMethod
    if (!isNumber(present)) throw formatError()
    const value = immediateDiscount(to) + Math.max(0, present - immediateDiscount(from))
    for (const name of ['discountMethod', 'mobileDiscountMethod']) {
      const method = recordOf(policy[name])
      if (method.value === value && method.discountUnitType === 'WON') continue
      policy[name] = { ...method, value, discountUnitType: 'WON' }
      isChanged = true
    }
  }
  product.salePrice = to
  return isChanged
}

/**
 * The center sells options only while one in stock has no extra price. When that is sold out, prices are counted from the
 * cheapest that is left. Returns whether that has changed the product.
 */
function countFromStock(product: Fields, rows: readonly CombinationRow[]): boolean {
  const { salePrice } = product
  const extras = rows.flatMap(({ price, stockQuantity }) =>
    stockQuantity > 0 && isNumber(price) ? price : [],
  )
  if (!isNumber(salePrice) || extras.length === 0 || extras.includes(0)) return false
  const shift = Math.min(...extras)
  const base = salePrice + shift
  setSalePrice(product, base)
  for (const row of rows) {
    if (!isNumber(row.price)) continue
    const extra = row.price - shift
    row.price = row.stockQuantity > 0 ? extra : withinExtraRange(extra, base)
  }
  return true
}

/** Takes the options that the supplier no longer has off sale. */
export function zeroSoldOutOptions(
  form: unknown,
  soldOut: readonly SoldOutOption[],
): Edited & OptionZeroResult {
  const copy = stockForm(form)
  const edited = { body: bodyOf(copy), zeroed: [], unmatched: [...soldOut], changed: false }
  const info = optionInfo(copy.product)
  if (info?.optionUsable !== true || !Array.isArray(info.optionCombinations)) return edited

  const rows = combinations(info.optionCombinations)
  const pairs = new OptionPairs(
    info,
    rows,
    soldOut.map(({ attributes }) => attributes),
  )
  const zeroed = new Set<string>()
  let changed = false
  const unmatched = soldOut.filter(({ key = '', attributes }) => {
    const code = withoutPrefix(key)
    const found = rows.filter((row) => hasCode(row, code) || pairs.has(row, attributes))
    for (const row of found) {
      if (!isNumber(row.id)) throw formatError()
      zeroed.add(String(row.id))
      changed ||= row.stockQuantity !== 0
      row.stockQuantity = 0
    }
    return found.length === 0
  })
  const isMoved = countFromStock(copy.product, rows)
  return { ...edited, zeroed: [...zeroed], unmatched, changed: changed || isMoved }
}

/** Takes the whole product off sale. */
export function zeroAllStock(form: unknown): Edited {
  const copy = stockForm(form)
  const { product } = copy
  const { optionCombinations, optionStandards } = recordOf(optionInfo(product))
  const rows = hasOptions(product) ? combinations(optionCombinations) : []
  const standards = hasOptions(product) && Array.isArray(optionStandards) ? optionStandards : []
  // These have a stock of their own, which we don't know.
  if (rows.length === 0 && standards.length > 0) throw formatError()
  // Simple options share the stock of the product.
  const sold = rows.length > 0 ? rows : [product]
  if (!sold.every(({ stockQuantity }) => isNumber(stockQuantity))) throw formatError()
  const left = sold.filter(({ stockQuantity }) => stockQuantity !== 0)
  for (const row of left) row.stockQuantity = 0
  return { body: bodyOf(copy), changed: left.length > 0 }
}

/**
 * Returns the stock to set when it is all that the body changes. The center's change of many products at once can set
 * it then, which leaves the rest of the product unchecked. It refuses products with options.
 */
export function stockOnlyQuantity(form: unknown, body: unknown): number | undefined {
  if (!isForm(form) || !isForm(body) || hasOptions(form.product) || hasOptions(body.product)) return undefined
  const { stockQuantity } = body.product
  const rest = (product: Fields) => JSON.stringify({ ...product, stockQuantity: 0 })
  const only =
    isNumber(stockQuantity) &&
    stockQuantity !== form.product.stockQuantity &&
    rest(form.product) === rest(body.product)
  return only ? stockQuantity : undefined
}

interface StockMismatch {
  /** `side-effect`: something else has changed. */
  kind: 'unchanged' | 'side-effect'
  detail: string
}

/** Returns what is wrong after only the stock was to be changed. */
export function stockOnlyMismatch(before: unknown, after: unknown, sent: number): StockMismatch | undefined {
  if (!isForm(before) || !isForm(after)) return { kind: 'unchanged', detail: '상품을 다시 읽지 못함' }
  const [was, is] = [before.product, after.product]
  const changed = [
    ...['salePrice', 'name'].filter((name) => was[name] !== is[name]),
    ...(hasOptions(was) === hasOptions(is) ? [] : ['optionUsable']),
  ]
  if (changed.length > 0) return { kind: 'side-effect', detail: `재고 말고 바뀐 값: ${changed.join(', ')}` }
  if (is.stockQuantity !== sent) {
    return { kind: 'unchanged', detail: `재고 ${String(is.stockQuantity)} (기대 ${sent})` }
  }
  return sent > 0 && is.statusType === 'OUTOFSTOCK'
    ? { kind: 'unchanged', detail: '재고는 들어갔지만 품절 상태 그대로' }
    : undefined
}

/** For the log: the fields of the option information with their types and lengths, and none of its values. */
export function optionInfoShape(form: unknown): string {
  const info = isForm(form) ? optionInfo(form.product) : undefined
  if (info === undefined) return 'none'
  return Object.entries(info)
    .map(([name, value]) => `${name}:${shapeOf(value)}`)
    .join(',')
}

function shapeOf(value: unknown): string {
  if (value === null) return 'null'
  if (!Array.isArray(value)) return typeof value
  const [first]: unknown[] = value
  return `[${value.length}]${isRecord(first) ? `{${Object.keys(first).join('|')}}` : ''}`
}
