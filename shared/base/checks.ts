/* Type checks for values that came from a file, from the page or over the network. */

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Returns an empty record for anything that is not one. */
export const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})

export const isText = (value: unknown): value is string => typeof value === 'string'

export const isListOf =
  <Item>(isItem: (value: unknown) => value is Item) =>
  (value: unknown): value is Item[] =>
    Array.isArray(value) && value.every(isItem)

export const areTexts = isListOf(isText)

export const isIntegerBetween = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && Number(value) >= least && Number(value) <= most

/** Returns a text, or a number written out; undefined for anything else. */
export const textFrom = (value: unknown): string | undefined =>
  typeof value === 'string' || Number.isFinite(value) ? String(value) : undefined
