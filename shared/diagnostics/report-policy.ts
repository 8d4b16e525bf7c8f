import { MINUTE } from '../base/time'
import type { FailureClass } from '../base/failure-class'

/** For so long after the computer woke, its connections still come back. */
export const RESUME_GRACE_MS = 2 * MINUTE

/** A failure counts as seen by others when something else has worked within this time before it. */
export const WITNESS_WINDOW_MS = 10 * MINUTE

export interface Connectivity {
  online: boolean
  /** When the computer last woke or was unlocked. */
  resumedAt?: number
  now: number
}

/** Without a connection of our own, nobody else is to blame. */
export function adjustForConnectivity(
  cls: FailureClass,
  { online, resumedAt, now }: Connectivity,
): FailureClass {
  if (cls !== 'upstream' && cls !== 'unknown') return cls
  const justResumed = resumedAt !== undefined && now - resumedAt <= RESUME_GRACE_MS
  return !online || justResumed ? 'network' : cls
}
