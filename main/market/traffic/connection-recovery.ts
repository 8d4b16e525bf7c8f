import { MINUTE, SECOND } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'

const NETWORK_LIMIT_MS = 2 * MINUTE
const NETWORK_LOOK_MS = 2 * SECOND
const NETWORK_SETTLES_MS = 3 * SECOND

/** Reconnects after the computer wakes up, but only once the network is back: overdue timers fire before that. */
export class WakeRecovery {
  #running: Promise<void> | undefined

  constructor(private readonly deps: { clock: Clock; online: () => boolean; reconnect: () => void }) {}

  /** Called for both waking and unlocking. While a recovery runs, the second call joins it. */
  trigger(): Promise<void> {
    this.#running ??= this.#recover().finally(() => {
      this.#running = undefined
    })
    return this.#running
  }

  async #recover() {
    const { clock, online, reconnect } = this.deps
    for (let waited = 0; !online(); waited += NETWORK_LOOK_MS) {
      if (waited >= NETWORK_LIMIT_MS) return
      await clock.sleep(NETWORK_LOOK_MS)
    }
    await clock.sleep(NETWORK_SETTLES_MS)
    reconnect()
  }
}
