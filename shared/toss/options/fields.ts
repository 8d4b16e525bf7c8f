import {
  bundleCount,
  isTossPurchaseQuantityAxis,
  pieceUnit,
  TOSS_BUNDLE_AXIS,
  withUnit,
} from './bundle-count'
import type { TossItemsProduct } from './items'
import type { TossOptionAxis, TossOptionTemplate, TossOptionValue } from './option-template'
import {
  capacityNumber,
  firstOf,
  matchCandidate,
  normalize,
  parseNumber,
  specNumber,
  textValue,
} from './option-values'

/* How the values of one option of the supplier get into the option fields of a category. */

/** The product can't be sold in this category. The message is for the seller. */
export class OptionRefusal extends Error {}

export interface Pair {
  name: string
  value: string
}

export type AxisValues = { salesOptionId: number; salesOptionValue: TossOptionValue }[]

type Placed = Map<TossOptionAxis, string | undefined>

const formatOf = ({ optionValueTemplate }: TossOptionAxis) => optionValueTemplate.formatType
const unitsOf = ({ optionValueTemplate }: TossOptionAxis) => optionValueTemplate.unitValues ?? []
const choicesOf = ({ optionValueTemplate }: TossOptionAxis) => optionValueTemplate.valueCandidates ?? []

/** Returns the fields to fill, and those that only take what is left over. */
export function fieldsOf(template: TossOptionTemplate, pairs: readonly Pair[], product: TossItemsProduct) {
  const own = template.salesOptions.filter(({ isOneOfRequiredGroup }) => !isOneOfRequiredGroup)
  const isOptional = ({ optionValueTemplate }: TossOptionAxis) => optionValueTemplate.isOption === true
  const chosen = template.selectOneSaleOptions.map(({ options }) => {
    const field = options.find((option) => fits(option, pairs, product)) ?? options[0]
    if (field === undefined) throw new OptionRefusal('토스 택1 옵션 템플릿이 비어 있습니다')
    return field
  })
  return {
    fields: [...own.filter((field) => !isOptional(field)), ...chosen],
    optional: own.filter((field) => isOptional(field) && formatOf(field) === 'TEXT'),
  }
}

/** Whether the option has something to say in this field. */
function fits(field: TossOptionAxis, pairs: readonly Pair[], product: TossItemsProduct): boolean {
  const texts = [...pairs.map(({ value }) => value), product.title]
  switch (formatOf(field)) {
    case 'NUMBER': {
      const units = unitsOf(field)
      const number =
        firstOf(texts, (text) => parseNumber(text, units)) ??
        specNumber(product, units) ??
        capacityNumber(product, units)
      return number !== undefined
    }
    case 'DROPDOWN':
      return texts.some((text) => matchCandidate(text, choicesOf(field)) !== undefined)
    default:
      return pairs.some((pair) => isNamesake(pair, field))
  }
}

function isNamesake({ name }: Pair, { key }: TossOptionAxis): boolean {
  const [own, wanted] = [normalize(name), normalize(key)]
  return own !== '' && (own.includes(wanted) || wanted.includes(own))
}

function canHold(field: TossOptionAxis, { value }: Pair): boolean {
  if (formatOf(field) === 'NUMBER') return parseNumber(value, unitsOf(field)) !== undefined
  return formatOf(field) !== 'DROPDOWN' || matchCandidate(value, choicesOf(field)) !== undefined
}

/** Gives each value to one field: by its name, then by what it is, and the rest to the fields for texts. */
export function placeValues(
  fields: readonly TossOptionAxis[],
  optional: readonly TossOptionAxis[],
  pairs: readonly Pair[],
): Placed {
  const placed: Placed = new Map(fields.map((field) => [field, undefined]))
  const left = [...pairs]
  const take = (field: TossOptionAxis, isMeant: (pair: Pair) => boolean) => {
    const index = left.findIndex(isMeant)
    if (index !== -1) placed.set(field, left.splice(index, 1)[0]?.value)
  }
  const empty = () => fields.filter((field) => placed.get(field) === undefined)

  for (const field of fields) take(field, (pair) => isNamesake(pair, field) && canHold(field, pair))
  for (const field of empty()) {
    if (formatOf(field) !== 'TEXT') take(field, (pair) => canHold(field, pair))
  }
  for (const field of [...empty().filter((one) => formatOf(one) === 'TEXT'), ...optional]) {
    if (left.length > 0) take(field, () => true)
  }
  const last = [...placed.keys()].findLast((field) => formatOf(field) === 'TEXT')
  if (last !== undefined && left.length > 0) {
    const texts = [placed.get(last), ...left.map(({ value }) => value)]
    placed.set(last, texts.filter(Boolean).join(' '))
  }
  return placed
}

/** Returns what each field is sent with. Throws when a field stays empty. */
export function valuesOf(placed: Placed, pairs: readonly Pair[], product: TossItemsProduct): AxisValues {
  const fields = [...placed.keys()]
  const context = {
    pairs,
    product,
    hasBundleField: fields.some((field) => formatOf(field) === 'NUMBER' && TOSS_BUNDLE_AXIS.test(field.key)),
  }
  return fields.map((field) => {
    const salesOptionValue = valueIn(field, placed.get(field), context)
    if (salesOptionValue !== undefined) return { salesOptionId: field.id, salesOptionValue }
    throw new OptionRefusal(`토스 필수 옵션 '${field.key}' 값을 상품 정보에서 정하지 못했습니다`)
  })
}

interface Context {
  pairs: readonly Pair[]
  product: TossItemsProduct
  hasBundleField: boolean
}

function valueIn(
  field: TossOptionAxis,
  placed: string | undefined,
  context: Context,
): TossOptionValue | undefined {
  switch (formatOf(field)) {
    case 'NUMBER':
      return numberIn(field, placed, context)
    case 'DROPDOWN': {
      const value =
        matchCandidate(placed ?? context.product.title, choicesOf(field)) ??
        choicesOf(field).find((choice) => ['free', '프리', '단일', '기타'].includes(normalize(choice)))
      return value === undefined ? undefined : { type: 'DROPDOWN', value }
    }
    default:
      return { type: 'TEXT', value: textValue(placed) || textFor(field, context.product) }
  }
}

/** For products that have nothing to choose. */
function textFor({ key }: TossOptionAxis, { modelName }: TossItemsProduct): string {
  if (key.includes('색상')) return '단일 색상'
  if (key.includes('사이즈')) return 'FREE'
  return (key.includes('모델') && textValue(modelName)) || '단일'
}

function numberIn(
  field: TossOptionAxis,
  placed: string | undefined,
  { pairs, product, hasBundleField }: Context,
): TossOptionValue | undefined {
  const units = unitsOf(field)
  const own = placed === undefined ? undefined : parseNumber(placed, units)
  if (TOSS_BUNDLE_AXIS.test(field.key)) {
    const sources = [pairs.map(({ value }) => value), product.titleWords?.specs ?? [], [product.title]]
    return own ?? bundleCount(sources, units) ?? { type: 'NUMBER', value: 1, ...withUnit(units[0]) }
  }
  if (isTossPurchaseQuantityAxis(field.key)) {
    // What stands in the title is the size of the package, not how many of them are bought.
    const one: TossOptionValue = { type: 'NUMBER', value: 1, ...withUnit(pieceUnit(units)) }
    return hasBundleField ? one : (own ?? one)
  }
  return (
    own ?? specNumber(product, units) ?? capacityNumber(product, units) ?? parseNumber(product.title, units)
  )
}
