import { MINUTE } from '../base/time'
import type { FailureClass } from '../base/failure-class'

/** After waking, the computer needs this long to restore its connections. */
export const RESUME_GRACE_MS = 2 * MINUTE

/** If another operation succeeded within this time before a failure, our own connection was working. */
export const WITNESS_WINDOW_MS = 10 * MINUTE

export interface Connectivity {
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
