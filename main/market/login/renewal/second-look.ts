import type { LoginTarget } from '../login-targets'

interface SecondLookDeps {
  targets: () => Promise<readonly LoginTarget[]>
  /** Whether the account seemed logged out some minutes ago, and nobody has asked again since. Sends no request. */
  isDue: (target: LoginTarget) => boolean
  ask: (target: LoginTarget) => Promise<unknown>
}

/**
 * Returns what asks again where an account seemed logged out: the next collection, which would do that, may be an hour
 * away. Nothing should wait for it, because a center that hangs takes a minute for each answer.
 */
export function secondLook({ targets, isDue, ask }: SecondLookDeps): () => Promise<void> {
  let isLooking = false
  return async () => {
    if (isLooking) return
    isLooking = true
    try {
      for (const target of await targets()) if (isDue(target)) await ask(target)
    } finally {
      isLooking = false
    }
  }
}
