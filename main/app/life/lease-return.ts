import type { QuitEvent } from '../../../platform/shell'
import { type Clock, deadline } from '../../base/clock'

const PATIENCE_MS = 3000

/** Gives the automatic work back before the application ends, so that another computer takes over at once. */
export class LeaseReturn {
  #returned: Promise<void> | undefined
  #done = false

  constructor(
    private readonly deps: {
      clock: Clock
      lease: { stop(): Promise<void>; snapshot(): { isOwner: boolean } }
      quit: () => void
    },
  ) {}

  /** Holds a quit until then, for three seconds at most. */
  readonly beforeQuit = (event: QuitEvent) => {
    // Whoever else holds it still works, and needs the lease for that.
    if (this.#done || event.cancelled) return
    const returning = this.#returned !== undefined
    if (!returning && !this.deps.lease.snapshot().isOwner) return
    event.cancel()
    if (!returning) void this.now().then(this.deps.quit)
  }

  /** For whoever ends the application in a way of their own, such as an update: their quit is then not held. */
  readonly now = (): Promise<void> => {
    const { clock, lease } = this.deps
    this.#returned ??= deadline(clock, PATIENCE_MS, () => lease.stop())
      .catch(() => {})
      .finally(() => {
        this.#done = true
      })
    return this.#returned
  }
}
