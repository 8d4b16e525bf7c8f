import { isRecord } from './checks'

/** Returns undefined when the text is no JSON. */
export function jsonIn(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Whether both would be the same JSON, but for the order of fields. */
export function isSameJson(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (Array.isArray(one)) {
    return (
      Array.isArray(other) &&
      one.length === other.length &&
      one.every((item, index) => isSameJson(item, other[index]))
    )
  }
  if (!isRecord(one) || !isRecord(other)) return false
  for (const field in one) if (!isSameJson(one[field], other[field])) return false
  for (const field in other) if (other[field] !== undefined && !(field in one)) return false
  return true
}
