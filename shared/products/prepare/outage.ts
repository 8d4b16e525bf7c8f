/* Failures after which the next product would fail as well. They are known by their codes. */

const centerCodes: unknown[] = ['CENTER_UNAVAILABLE', 'CONTRACT_CHANGED']
const modelCodes: unknown[] = ['LLM_UNAVAILABLE', 'RATE_LIMITED']

const codeOf = (error: unknown): unknown =>
  typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined

export const isCenterOutage = (error: unknown): boolean => centerCodes.includes(codeOf(error))

export const isOutage = (error: unknown): boolean =>
  isCenterOutage(error) || modelCodes.includes(codeOf(error))
