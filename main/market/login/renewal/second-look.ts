import { MINUTE } from '../../../../shared/base/time'
import type { Clock } from '../../../base/clock'
import type { LoginTarget } from '../login-targets'

/** A center that gives no answer is broken, and takes many questions for an attack. */
const AGAIN_AFTER_MS = 5 * MINUTE

interface SecondLookDeps {
  clock: Pick<Clock, 'now'>
  targets: () => Promise<readonly LoginTarget[]>
  /** Whether the account seemed logged out some minutes ago, and nobody has had an answer since. Sends no request. */
  isDue: (target: LoginTarget) => boolean
  ask: (target: LoginTarget) => Promise<unknown>
}

/**
 * Returns what asks again where an account seemed logged out: the next collection, which would do that, may be an hour
 * away. Nothing should wait for it, because a center that hangs takes a minute for each answer.
 */
export function secondLook({ clock, targets, isDue, ask }: SecondLookDeps): () => Promise<void> {
  const askedAt = new Map<string, number>()
  let isLooking = false
  return async () => {
    if (isLooking) return
    isLooking = true
    try {
      for (const target of await targets()) {
        const last = askedAt.get(target.key) ?? Number.NEGATIVE_INFINITY
        // Math.abs, because the clock may have been set back.
        if (!isDue(target) || Math.abs(clock.now() - last) < AGAIN_AFTER_MS) continue
        askedAt.set(target.key, clock.now())
        await ask(target)
      }
    } finally {
      isLooking = false
    }
  }
}
