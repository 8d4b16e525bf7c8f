import { isRecord } from '../../../shared/base/checks'
import type { St11ProductDetail } from '../../../shared/st11/products/detail'
import { messageOf } from '../../base/errors'
import { St11RequestError } from '../session-response'

/* What the log is told about a product: names and types of its fields, never their values. */

export const st11OptionShape = (detail: St11ProductDetail): string =>
  'option' in detail ? `option:${kindOf(detail.option)}` : 'none'

function kindOf(value: unknown): string {
  if (value === null) return 'null'
  if (Array.isArray(value)) {
    const [first]: unknown[] = value
    return `[${value.length}]${isRecord(first) ? `{${Object.keys(first).join('|')}}` : ''}`
  }
  if (!isRecord(value)) return typeof value
  const fields = Object.entries(value).map(([name, field]) => `${name}:${kindOf(field)}`)
  return `{${fields.join(',')}}`
}

/** The places where two products differ. */
export function st11ChangedPaths(before: unknown, after: unknown, limit = 12): string {
  const paths = differences(before, after, '')
  const more = paths.length - limit
  return [...paths.slice(0, limit), ...(more > 0 ? [`+${more}`] : [])].join(',')
}

function differences(before: unknown, after: unknown, path: string): string[] {
  if (Object.is(before, after)) return []
  if (Array.isArray(before) && Array.isArray(after)) {
    const common = Math.min(before.length, after.length)
    const items = Array.from({ length: common }, (_, index) =>
      differences(before[index], after[index], `${path}[${index}]`),
    )
    return [...(before.length === after.length ? [] : [`${path}.length`]), ...items.flat()]
  }
  if (isRecord(before) && isRecord(after)) {
    const names = new Set([...Object.keys(before), ...Object.keys(after)])
    return [...names].flatMap((name) =>
      differences(before[name], after[name], path === '' ? name : `${path}.${name}`),
    )
  }
  return [path || '(root)']
}

/** Why 11번가 has refused a product, in its own words. Never contains what was sent. */
export function st11RejectReason(error: unknown): string {
  if (!(error instanceof St11RequestError)) return messageOf(error)
  const { status, errorCode, reason } = error
  return [`HTTP ${status}`, errorCode, reason].filter(Boolean).join(' · ').slice(0, 200)
}
