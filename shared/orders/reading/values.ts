/*
 * Centers send the same field now as a number, now as text. A value that is missing or makes no sense is undefined here,
 * never 0.
 */

export const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : ''

export const optionalText = (value: unknown): string | undefined => textOf(value) || undefined

const ZONE = /(?:Z|[+-]\d{2}:?\d{2})$/i
const DAY_ONLY = /^\d{4}-\d{2}-\d{2}$/

/** Milliseconds. A time without a zone is Korean time, wherever this computer is. */
export function timeOf(value: unknown): number | undefined {
  if (typeof value === 'number') return positive(value)
  const text = textOf(value).trim().replaceAll('/', '-').replace(' ', 'T')
  if (DAY_ONLY.test(text)) return positive(Date.parse(`${text}T00:00:00+09:00`))
  return positive(Date.parse(ZONE.test(text) ? text : `${text}+09:00`))
}

const positive = (time: number) => (Number.isFinite(time) && time > 0 ? time : undefined)

/** Whether a claim of so many pieces leaves out others of its line. */
export const isPartOf = (claimed: number | undefined, line: { quantity: number } | undefined) =>
  line !== undefined && claimed !== undefined && claimed > 0 && claimed < line.quantity
