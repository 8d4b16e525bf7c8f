import { DAY, HOUR, MINUTE } from '../base/time'
import type { FailureClass } from '../base/failure-class'

/** After waking, the computer needs this long to restore its connections. */
const RESUME_GRACE_MS = 2 * MINUTE

/** If another operation succeeded within this time before a failure, our own connection was working. */
export const WITNESS_WINDOW_MS = 10 * MINUTE

interface Connectivity {
  online: boolean
  /** When the computer last woke or was unlocked. */
  resumedAt?: number
  now: number
}

/** While our own connection is down, a failure is not the fault of the service. */
export function adjustForConnectivity(
  cls: FailureClass,
  { online, resumedAt, now }: Connectivity,
): FailureClass {
  if (cls !== 'upstream' && cls !== 'unknown') return cls
  const justResumed = resumedAt !== undefined && now - resumedAt <= RESUME_GRACE_MS
  return !online || justResumed ? 'network' : cls
}

/** The others say something about the seller's connection, login or request, not about the application. */
export const REPORTABLE_CLASSES: readonly FailureClass[] = ['drift', 'upstream', 'unknown']

/** The maker hears of one cause once in this time. */
export const DEDUPE_MS = DAY

interface ReportRule {
  count: number
  /** How long a failure counts. */
  windowMs: number
  /** The time that the failures have to cover: a short disturbance is none of the maker's business. */
  spanMs: number
}

const UNKNOWN_RULE: ReportRule = { count: 3, windowMs: 6 * HOUR, spanMs: 10 * MINUTE }
const UPSTREAM_RULE: ReportRule = { count: 6, windowMs: 3 * HOUR, spanMs: HOUR }

/** Whether the maker has to hear of failures at these times. A success begins the count of `upstream` ones anew. */
export function shouldReport(
  cls: FailureClass,
  times: readonly number[],
  now: number,
  lastSuccessAt?: number,
): boolean {
  if (cls === 'drift') return times.length > 0
  if (cls !== 'upstream' && cls !== 'unknown') return false
  const { count, windowMs, spanMs } = cls === 'upstream' ? UPSTREAM_RULE : UNKNOWN_RULE
  const since = cls === 'upstream' ? Math.max(now - windowMs, lastSuccessAt ?? 0) : now - windowMs
  const counted = times.filter((time) => time > since)
  return counted.length >= count && Math.max(...counted) - Math.min(...counted) >= spanMs
}
