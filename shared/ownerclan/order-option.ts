import { centerOptionName, centerOptionValue } from '../products/center/center-option'
import { OwnerclanOrderError } from './order-error'
import type { OwnerclanItemOption, OwnerclanOptionAttribute } from './purchase-record'

/* Finds the supplier's option that a buyer has ordered. Where not exactly one fits, nothing is bought. */

type Options = readonly OwnerclanItemOption[] | null | undefined

/** The parts of an option as a marketplace writes it: `색상: 빨강 / 크기: L`. */
function parseMarketOption(text: string): OwnerclanOptionAttribute[] {
  if (text.trim() === '') return []
  return text.split(/\s\/(?=\s)/).map((part) => {
    const colon = part.indexOf(':')
    const [name, value] = colon < 0 ? ['', part] : [part.slice(0, colon), part.slice(colon + 1)]
    return { name: spaced(name), value: spaced(value) }
  })
}

const spaced = (text: string) => text.trim().replaceAll(/\s+/g, ' ')

const named = ({ name, value }: OwnerclanOptionAttribute) =>
  `${centerOptionName(name)}:${centerOptionValue(value)}`

const sameSet = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && JSON.stringify(one.toSorted()) === JSON.stringify(other.toSorted())

export const optionText = (attributes: readonly OwnerclanOptionAttribute[]): string =>
  attributes.map(({ name, value }) => `${name}: ${value}`).join(' / ')

/** By its text. */
export function resolveOrderOption(
  itemKey: string,
  text: string,
  options: Options,
): OwnerclanOptionAttribute[] {
  const choices = (options ?? []).flatMap(({ optionAttributes }) =>
    optionAttributes?.length ? [optionAttributes] : [],
  )
  if (choices.length === 0) return []
  const parts = parseMarketOption(text)
  const matches = matchesOf(parts, choices)
  const [match] = matches
  if (match !== undefined && matches.length === 1) return match
  const found = choices.map(optionText).join(' | ')
  throw new OwnerclanOrderError(
    'OC_OPTION_MISMATCH',
    `오너클랜 옵션 매칭 ${matches.length > 1 ? '중복' : '실패'} [${itemKey}]: "${text}" / OC 후보: ${found}`,
    matches.length === 0 && parts.length > 0 ? { missingOption: { itemKey, attributes: parts } } : {},
  )
}

/** Those of the choices that a marketplace's text may mean. */
export const choicesNamed = (
  text: string,
  choices: readonly OwnerclanOptionAttribute[][],
): OwnerclanOptionAttribute[][] => matchesOf(parseMarketOption(text), choices)

function matchesOf(
  parts: readonly OwnerclanOptionAttribute[],
  choices: readonly OwnerclanOptionAttribute[][],
): OwnerclanOptionAttribute[][] {
  if (parts.length === 0) return choices.length === 1 ? [...choices] : []
  const exact = choices.filter((choice) => sameSet(choice.map(named), parts.map(named)))
  if (exact.length > 0) return exact
  const names = (list: readonly OwnerclanOptionAttribute[]) => list.map(({ name }) => centerOptionName(name))
  // The names are right and the values are not: this is another combination, such as top 95 with bottom 100.
  if (choices.some((choice) => sameSet(names(choice), names(parts)))) return []
  // The seller has named the options differently. Then each value must stand in its own place.
  return choices.filter(
    (choice) =>
      choice.length === parts.length &&
      choice.every(({ value }, index) => centerOptionValue(value) === centerOptionValue(parts[index]?.value)),
  )
}

/** By the code under which the option was registered. Its text is never used as a guess. */
export function resolveTossOrderOption(
  itemKey: string,
  code: string | undefined,
  options: Options,
): OwnerclanOptionAttribute[] {
  const key = code?.startsWith('QV_') ? code.slice(3) : ''
  const matches = (options ?? []).filter((option) => key !== '' && String(option.key ?? '') === key)
  if (matches.length === 1) return matches[0]?.optionAttributes ?? []
  // The center's own code for a product without options.
  if (!options?.length && (key === '0' || key === `${itemKey}_1`)) return []
  throw new OwnerclanOrderError(
    'OC_INPUT',
    `토스 옵션 관리코드를 오너클랜 상품 [${itemKey}]의 옵션 키와 연결하지 못했습니다. 센터에서 확인하고 수동 발주하세요.`,
  )
}
