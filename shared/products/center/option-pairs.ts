import { recordOf } from '../../base/checks'
import { centerOptionValue, clean, JOINT } from './center-option'
import { sellerCode } from '../seller-code'

/* Which option of the supplier a row of the center sells. The center has cleaned the values, and may order them anew. */

type Row = Record<string, unknown>
type Attributes = readonly { name: string; value: string }[]

/** The row's value in each group of options. */
export const rowNames = (row: Row): string[] =>
  [row.optionName1, row.optionName2, row.optionName3, row.optionName4, row.optionName5].filter(
    (name): name is string => typeof name === 'string' && name.trim() !== '',
  )

const keyOf = (values: readonly string[]): string => values.toSorted().join('\u0001')

/** The same text for the same values, in any order, also after the center has cleaned them. */
export const optionKey = (values: readonly string[]): string => keyOf(values.map(centerOptionValue))

/** The same for options of the supplier, which may have several values in one attribute. */
export const optionValueKey = (attributes: readonly { value: string }[]): string =>
  keyOf(
    attributes
      .flatMap(({ value }) => centerOptionValue(value).split(JOINT))
      .map((piece) => piece.trim())
      .filter((piece) => piece !== ''),
  )

/** Whether the row carries the supplier's code of this option, with or without our prefix. */
export function hasCode({ sellerManagerCode, sellerManagementCode }: Row, code: string): boolean {
  const own = typeof sellerManagerCode === 'string' ? sellerManagerCode : sellerManagementCode
  return typeof own === 'string' && code !== '' && [code, sellerCode(code)].includes(own.trim())
}

/**
 * Returns the option's value for each group, as the center would name it. Undefined when the option does not fit the
 * groups, or one of its values is empty.
 */
export function valuesFor(groupNames: readonly unknown[], attributes: Attributes): string[] | undefined {
  if (attributes.some(({ value }) => centerOptionValue(value) === '')) return undefined
  const valueOf = (attribute: Attributes[number] | undefined) => centerOptionValue(attribute?.value)
  if (groupNames.length === attributes.length) {
    const left = [...attributes]
    const named = groupNames.map((group) => {
      const place = left.findIndex(({ name }) => clean(name) === group)
      return place === -1 ? undefined : left.splice(place, 1)[0]
    })
    return named.map((attribute) => valueOf(attribute ?? left.shift()))
  }
  return groupNames.length === 1 ? [attributes.map(valueOf).join(JOINT)] : undefined
}

interface Naming {
  /** With the values in their order. */
  name?: string
  /** The same values in any order. A single name may be one value or several. */
  keys: readonly string[]
}

/**
 * Pairs the rows of a product with options of the supplier. A row sells the option that it is named after. Only where
 * neither of them has such a namesake, the same values in another order are enough: of a set with two sizes, S with M and
 * M with S are two options.
 */
export class OptionPairs {
  readonly #groupNames: readonly unknown[]
  readonly #rows = new Map<Row, Naming>()
  readonly #options = new Map<Attributes, Naming>()
  readonly #rowNames = new Set<string | undefined>()
  readonly #optionNames = new Set<string | undefined>()

  /** `info`: the product's option information. */
  constructor(info: Row, rows: readonly Row[], options: readonly Attributes[]) {
    this.#groupNames = Array.isArray(info.options)
      ? info.options.map((group) => recordOf(group).groupName)
      : []
    for (const row of rows) this.addRow(row)
    for (const attributes of options) {
      const name = valuesFor(this.#groupNames, attributes)?.join(JOINT)
      this.#options.set(attributes, { name, keys: [optionKey(attributes.map(({ value }) => value))] })
      this.#optionNames.add(name)
    }
  }

  addRow(row: Row) {
    const names = rowNames(row)
    const [single = ''] = names
    const keys = names.length > 1 ? [optionKey(names)] : [optionKey([single]), optionKey(single.split(JOINT))]
    const name = names.map(centerOptionValue).join(JOINT)
    this.#rows.set(row, { name, keys })
    this.#rowNames.add(name)
  }

  /** Both were given before. */
  has(row: Row, attributes: Attributes): boolean {
    const [own, option] = [this.#rows.get(row), this.#options.get(attributes)]
    if (own === undefined || option === undefined || attributes.length === 0) return false
    if (own.name === option.name) return true
    const isFree = !this.#optionNames.has(own.name) && !(option.name && this.#rowNames.has(option.name))
    return isFree && option.keys.some((key) => own.keys.includes(key))
  }
}
