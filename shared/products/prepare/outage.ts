/* Failures after which the next product would fail as well. They are known by their codes. */

const centerOutages: unknown[] = ['CENTER_UNAVAILABLE', 'CONTRACT_CHANGED']
const outages: unknown[] = [...centerOutages, 'LLM_UNAVAILABLE', 'RATE_LIMITED']

const fieldsOf = (error: unknown): { name?: unknown; code?: unknown } =>
  typeof error === 'object' && error !== null ? error : {}

export const isCenterOutage = (error: unknown): boolean => centerOutages.includes(fieldsOf(error).code)

/** Whether an error must end the preparation, also where a step could do without an answer. */
export function shouldPropagate(error: unknown): boolean {
  const { name, code } = fieldsOf(error)
  return name === 'LLMServerDownError' || outages.includes(code)
}
