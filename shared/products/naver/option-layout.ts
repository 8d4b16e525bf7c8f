import { centerOptionName, centerOptionValue, JOINT } from '../center/center-option'
import type { PreparedProduct } from '../prepared-product'
import type { RegisterCandidate } from '../registration-record'

type OptionKind = RegisterCandidate['optionKind']

/** The options of a product as the center's form takes them. */
export interface OptionLayout {
  kind: OptionKind
  /** One for each group. */
  names: string[]
  /** The texts of each group. */
  values: string[][]
  /** What each option costs more than the product. For `multi` there is one for each value of the first group. */
  extras: number[]
  quantities: number[]
}

/**
 * Lays out the options. `extras`: what each of them costs more than the product. Up to three groups whose values combine freely stay
 * groups (`multi`); all other combinations become values of a single group (`flat`).
 */
export function buildOptions(
  { options }: Pick<PreparedProduct, 'options'>,
  extras: readonly number[],
): OptionLayout {
  const groups = options[0]?.optionAttributes ?? []
  if (groups.length === 0) return { kind: 'none', names: [], values: [], extras: [], quantities: [] }

  const rows = options.map(({ optionAttributes, quantity }, index) => ({
    values: optionAttributes.map(({ value }) => centerOptionValue(value)),
    extra: extras[index] ?? Number.NaN,
    // What is no number counts as sold out.
    quantity: Math.trunc(quantity) || 0,
  }))
  const names = groups.map(({ name }) => centerOptionName(name))
  const each = (kind: OptionKind, named: string[], texts: string[]): OptionLayout => ({
    kind,
    names: named,
    values: [texts],
    extras: rows.map(({ extra }) => extra),
    quantities: rows.map(({ quantity }) => quantity),
  })
  const isWhole = ({ values }: { values: string[] }) => values.length === groups.length
  if (groups.length === 1 && rows.every(isWhole)) {
    return each(
      'single',
      names,
      rows.map(({ values }) => values[0] ?? ''),
    )
  }

  const distinct = groups.map((_, group) => [...new Set(rows.map(({ values }) => values[group] ?? ''))])
  const combinations = distinct.reduce((count, values) => count * values.length, 1)
  const isComplete =
    rows.every(isWhole) &&
    new Set(rows.map(({ values }) => JSON.stringify(values))).size === rows.length &&
    rows.length === combinations
  const firstOf = new Map(rows.toReversed().map((row) => [row.values[0], row]))
  const isUniform = rows.every(({ values, extra, quantity }) => {
    const first = firstOf.get(values[0])
    return first?.extra === extra && first.quantity === quantity
  })
  if (groups.length <= 3 && isComplete && isUniform) {
    const firsts = (distinct[0] ?? []).flatMap((value) => firstOf.get(value) ?? [])
    return {
      kind: 'multi',
      names,
      values: distinct,
      extras: firsts.map(({ extra }) => extra),
      quantities: firsts.map(({ quantity }) => quantity),
    }
  }
  const texts = rows.map((row) => (isWhole(row) && !row.values.includes('') ? row.values.join(JOINT) : ''))
  return each('flat', ['옵션'], texts)
}
