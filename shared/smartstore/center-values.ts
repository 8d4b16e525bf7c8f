import { isRecord } from '../base/checks'

/*
 * For answers of the center that no contract vouches for: what is not there, or is something else, counts as empty.
 */

export const recordsIn = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isRecord) : []

/** The first of the values that holds a text. */
export const firstText = (...values: unknown[]): string | undefined =>
  values.find((value): value is string => typeof value === 'string' && value !== '')
