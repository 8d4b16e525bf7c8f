import type { TossOptionValue } from './option-template'
import { AMOUNT, anyOf, firstOf, PACK_UNITS, PIECE_UNITS } from './option-values'

/*
 * How many pieces one purchase contains, from texts such as "10매 60팩" or "1+1". Containers and measures say nothing
 * about it: a box may hold one piece, and 100 g are none.
 */

const TOSS_BUNDLE_MAX = 10_000

/** The field for the number of pieces in one purchase. */
export const TOSS_BUNDLE_AXIS = /개당\s*수량|입수|구성|매수|개수/

/** The field for how much a customer takes at once. */
export const isTossPurchaseQuantityAxis = (key: string): boolean =>
  key.includes('수량') && !TOSS_BUNDLE_AXIS.test(key)

interface Count {
  value: number
  unit?: string
  /** Pieces count before packs, and both before a number without a unit. */
  tier: 1 | 2 | 3
}

/** A unit ends here, or goes on with one of the words that may follow it. */
const UNIT = String.raw`(${anyOf([...PIECE_UNITS, ...PACK_UNITS])})(?![a-z])(?=$|[^가-힣]|짜리|입|세트|씩|묶음|구성|들이|이상|내외|[은는을를의로이가와과도만])`
/** Part of a model number, or of a larger number. An x means "times". */
const GLUED = String.raw`(?<![a-wyz\d.])`
const SUM = new RegExp(String.raw`${GLUED}(${AMOUNT})\s*\+\s*(${AMOUNT})(?:\s*${UNIT})?`, 'gi')
const COUNT = new RegExp(String.raw`${GLUED}(${AMOUNT})\s*${UNIT}`, 'gi')

const numberIn = (amount: string) => Number(amount.replaceAll(',', ''))

const tierOf = (unit: string | undefined): Count['tier'] => {
  if (unit === undefined) return 3
  return PIECE_UNITS.includes(unit.toLowerCase()) ? 1 : 2
}

function countCandidates(text: string): Count[] {
  const counts: Count[] = []
  const rest = text.replaceAll(SUM, (sum, first: string, second: string, unit: string | undefined) => {
    counts.push({ value: numberIn(first) + numberIn(second), unit, tier: tierOf(unit) })
    // So that its parts don't count again.
    return ' '.repeat(sum.length)
  })
  for (const found of rest.matchAll(COUNT)) {
    const [whole, amount = '', unit = ''] = found
    const isWord = ['입', '보'].includes(unit) && /^[가-힣]/.test(rest.slice(found.index + whole.length))
    if (!isWord) counts.push({ value: numberIn(amount), unit, tier: tierOf(unit) })
  }
  return counts.filter(({ value }) => value > 0)
}

function bestCount(texts: readonly string[]): Count | undefined {
  const counts = countCandidates(texts.join(' '))
  return firstOf([1, 2, 3], (tier) =>
    counts
      .filter((count) => count.tier === tier)
      .reduce<Count | undefined>(
        (best, count) => (best === undefined || count.value > best.value ? count : best),
        undefined,
      ),
  )
}

/** The first source that names a number of pieces decides. `units` are those of the field. */
export function bundleCount(
  sources: readonly (readonly string[])[],
  units: readonly string[],
): TossOptionValue | undefined {
  const count = firstOf(sources, bestCount)
  if (count === undefined) return undefined
  const own = units.find((unit) => unit.toLowerCase() === count.unit?.toLowerCase())
  return {
    type: 'NUMBER',
    value: Math.min(Math.trunc(count.value), TOSS_BUNDLE_MAX),
    ...withUnit(own ?? pieceUnit(units)),
  }
}

/** What a field without a better unit counts in. */
export const pieceUnit = (units: readonly string[]): string | undefined =>
  units.includes('개') ? '개' : units[0]

export const withUnit = (unitValue: string | undefined) => (unitValue === undefined ? {} : { unitValue })
