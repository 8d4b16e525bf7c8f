import type { PreparedProduct } from '../../products/prepared-product'
import { centerOptionValue } from '../../products/center/center-option'
import type { TossOptionValue } from './option-template'

/* Reads what an option field can hold out of the supplier's texts. */

type NumberValue = Extract<TossOptionValue, { type: 'NUMBER' }>

const LONGEST_TEXT = 50

/** Texts are compared in this form. */
export const normalize = (text: string): string =>
  text
    .replaceAll('(택1)', '')
    .replaceAll(/[^0-9a-zA-Z가-힣]/g, '')
    .toLowerCase()

export const textValue = (text: string | undefined): string =>
  centerOptionValue(text).slice(0, LONGEST_TEXT).trim()

export const escapePattern = (text: string): string => text.replaceAll(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`)

/** Matches any of the texts, the longer ones first. */
export const anyOf = (texts: readonly string[]): string =>
  texts
    .toSorted((a, b) => b.length - a.length)
    .map(escapePattern)
    .join('|')

/** With or without separators for thousands. */
export const AMOUNT = String.raw`\d{1,3}(?:,\d{3})+|\d+`

/** What pieces, and packages of them, are counted in. */
export const PIECE_UNITS = '개입 개 장 벌 켤레 족 매 자루 권 병 캔 알 p ea'.split(' ')
export const PACK_UNITS = ['팩', '롤', '세트', '입', '보']

const PIECES = new RegExp(
  String.raw`(?:${AMOUNT})\s*(?:${anyOf([...PIECE_UNITS, ...PACK_UNITS])})(?![a-z])`,
  'gi',
)
const NUMBERS = new RegExp(String.raw`(?:${AMOUNT})(?:\.\d+)?`, 'g')

const numbersIn = (text: string) => (text.match(NUMBERS) ?? []).map((number) => number.replaceAll(',', ''))

/** Letters count only as a whole word: XL is no L. */
const contains = (text: string, part: string): boolean =>
  /^[a-z]+$/i.test(part)
    ? new RegExp(`(?<![a-z])${part}(?=size|[^a-z]|$)`, 'i').test(text)
    : normalize(text).includes(normalize(part))

/** Returns the choice that the text names. */
export function matchCandidate(text: string, choices: readonly string[]): string | undefined {
  const wanted = normalize(text)
  if (wanted === '') return undefined
  const named = choices.map((choice) => ({ choice, name: normalize(choice) }))
  const exact = named.find(({ name }) => name === wanted)
  if (exact !== undefined) return exact.choice
  const numbers = numbersIn(text)
  const sizes = numbersIn(text.replaceAll(PIECES, ' '))
  const fitting = named.filter(({ choice, name }) => {
    if (name === '') return false
    if (/^\d/.test(name)) {
      const [number = ''] = numbersIn(choice)
      // 250 stands in 1250, too, and 2개 are no 2XL.
      const isSpelled = wanted.includes(name) || name.includes(wanted)
      return (isSpelled ? numbers : sizes).includes(number)
    }
    return contains(choice, text) || contains(text, choice)
  })
  const spelled = fitting.filter(({ name }) => wanted.includes(name))
  // 블루 stands in 라이트 블루, too.
  const [best = fitting[0]] = spelled.filter(
    ({ name }) => !spelled.some((other) => other.name !== name && other.name.includes(name)),
  )
  return best?.choice
}

/** Reads the first number in one of the field's units. For fields without units the text must be a number. */
export function parseNumber(text: string, units: readonly string[]): NumberValue | undefined {
  if (text.trim() === '') return undefined
  if (units.length === 0) return positive(Number(text.trim()))
  const [, amount = '', unit = ''] =
    new RegExp(String.raw`(?<!\d|\d/)((?:${AMOUNT})(?:\.\d+)?)\s*(${anyOf(units)})(?![a-z])`, 'i').exec(
      text,
    ) ?? []
  const own = units.find((known) => known.toLowerCase() === unit.toLowerCase())
  return positive(Number(amount.replaceAll(',', '')), own)
}

const positive = (value: number, unitValue?: string): NumberValue | undefined =>
  Number.isFinite(value) && value > 0
    ? { type: 'NUMBER', value, ...(unitValue !== undefined && { unitValue }) }
    : undefined

/** The first number in the product's sizes and quantities. */
export const specNumber = (
  { titleWords }: Pick<PreparedProduct, 'titleWords'>,
  units: readonly string[],
): NumberValue | undefined => firstOf(titleWords?.specs ?? [], (spec) => parseNumber(spec, units))

/** What the product holds in all, for its price per unit. That is no number of pieces. */
export function capacityNumber(
  { unitCapacity }: Pick<PreparedProduct, 'unitCapacity'>,
  units: readonly string[],
): NumberValue | undefined {
  if (unitCapacity === undefined) return undefined
  const { totalCapacityValue, indicationUnit } = unitCapacity
  const own = units.find((unit) => unit.toLowerCase() === indicationUnit?.toLowerCase())
  return own === undefined ? undefined : positive(totalCapacityValue, own)
}

/** Returns the first answer that there is. */
export function firstOf<Value, Answer>(
  values: readonly Value[],
  answerTo: (value: Value) => Answer | undefined,
): Answer | undefined {
  for (const value of values) {
    const answer = answerTo(value)
    if (answer !== undefined) return answer
  }
  return undefined
}
