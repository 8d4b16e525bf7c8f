import { isRecord } from '../base/checks'

/* For responses that are not checked against a manifest: missing or unexpected values count as empty. */

export const recordsIn = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isRecord) : []

/** Returns the first non-empty text. */
export const firstText = (...values: unknown[]): string | undefined =>
  values.find((value): value is string => typeof value === 'string' && value !== '')
