/* Numbers as titles write them: 500, 1.5 and 1,500. The texts are parts of patterns. */

const GROUPED = String.raw`\d{1,3}(?:,\d{3})+(?!\d)`

export const NUMBER = String.raw`(?:${GROUPED}|\d+)(?:\.\d+)?`

/** A number does not begin within another one, such as at the 500 of 1,500. */
export const NUMBER_START = String.raw`(?<!\d)(?<!\d,)`

const grouped = new RegExp(NUMBER_START + GROUPED, 'g')

export const withoutThousandsCommas = (text: string): string =>
  text.replaceAll(grouped, (number) => number.replaceAll(',', ''))

/** Reads a number out of an answer, in which it may be a text. Anything else is NaN. */
export function numberFrom(value: unknown): number {
  if (typeof value === 'number') return value
  return typeof value === 'string' && value.trim() !== '' ? Number(value) : Number.NaN
}
