import { isRecord, recordOf } from '../../base/checks'
import { centerOptionValue } from '../../products/center/center-option'
import type { ProductStatus } from '../../products/center/product-status'
import { moneyOf } from '../values'
import { recomputeSt11Discount, sameSt11Discount } from './discount'

/*
 * A product as the seller office reads and writes it. It comes and goes whole: what a save leaves out is lost. So a rule
 * changes its own copy, and leaves the fields that it does not know as they are. Applied to what it has saved, a rule
 * changes nothing. That is how every save is proven.
 */

export type Fields = Record<string, unknown>
export type St11ProductDetail = Readonly<Fields>

export const ON_SALE = '103'
export const SOLD_OUT = '104'
export const STOPPED = '105'

const statuses = new Map<string, ProductStatus>([
  [ON_SALE, 'SALE'],
  [SOLD_OUT, 'OUTOFSTOCK'],
  [STOPPED, 'WAIT'],
  ['106', 'CLOSE'],
  ['108', 'PROHIBITION'],
])

export const st11ProductStatus = (code: unknown): ProductStatus | 'UNKNOWN' =>
  statuses.get(String(code)) ?? 'UNKNOWN'

/** Only these may be changed. */
export const isListed = (code: unknown): boolean => [ON_SALE, SOLD_OUT].includes(String(code))

export const notEditable = (code: unknown): string =>
  `수정할 수 없는 상품 상태입니다: ${st11ProductStatus(code)}`

/** An amount or a number of pieces. One that is missing is 0. */
export const numberOf = (value: unknown): number => moneyOf(value) ?? 0

/** The options that can be bought. None for a product without options. */
export function itemsOf({ option }: St11ProductDetail): Fields[] {
  const { items } = recordOf(recordOf(option).combination)
  return Array.isArray(items) ? items.filter(isRecord) : []
}

/** The levels of the options, such as colour and size, in the order of each option's values. */
export function levelsOf({ option }: St11ProductDetail): Fields[] {
  const { names } = recordOf(recordOf(option).combination)
  return Array.isArray(names) ? names.filter(isRecord) : []
}

export const valuesOf = ({ values }: Fields): string[] => (Array.isArray(values) ? values.map(String) : [])

const SEPARATOR = '\u0001'

/** The same text for the same values, also after the office has cleaned them. Empty when there are none. */
export const signatureOf = (values: readonly string[]): string =>
  values.map(centerOptionValue).join(SEPARATOR)

export const attributeSignature = (attributes: readonly { value: string }[]): string =>
  signatureOf(attributes.map(({ value }) => value))

/** Changes a copy of a product, and knows whether anything has become different. */
export class ProductDraft {
  /** What to save. */
  readonly body: Fields
  changed = false

  constructor(detail: St11ProductDetail) {
    const copy: unknown = JSON.parse(JSON.stringify(detail))
    this.body = recordOf(copy)
  }

  /** Sets a field of the body or of a part of it. Returns whether it had another value: 0 is the same as none. */
  set(fields: Fields, name: string, value: string | number): boolean {
    const present = fields[name]
    const isSame = typeof value === 'number' ? numberOf(present) === value : (present ?? '') === value
    if (isSame) return false
    fields[name] = value
    this.changed = true
    return true
  }

  setPrice(sellPrice: number, customerPrice: number): boolean {
    const isNew = this.set(this.body, 'sellPrice', sellPrice)
    const discount = recomputeSt11Discount(sellPrice, customerPrice)
    if (!sameSt11Discount(this.body.sellerDiscount, discount)) {
      this.body.sellerDiscount = discount
      this.changed = true
    }
    return isNew
  }

  /** The stock of a product with options is that of all its options. */
  sumStock() {
    const sum = itemsOf(this.body).reduce((total, { quantity }) => total + numberOf(quantity), 0)
    this.set(this.body, 'stockQuantity', sum)
  }
}
