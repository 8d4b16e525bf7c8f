import { SECOND } from '../../../shared/base/time'
import type { QuitEvent } from '../../../platform/shell'
import { type Clock, withDeadline } from '../../base/clock'
import type { AutomationLeaseManager } from '../../market/automation-lease'

const PATIENCE_MS = 3 * SECOND

interface LeaseReturnDeps {
  clock: Clock
  lease: Pick<AutomationLeaseManager, 'stop' | 'snapshot'>
}

/** Gives the automatic work back before the application ends, so that another computer takes over at once. */
export const returnLease =
  ({ clock, lease }: LeaseReturnDeps) =>
  (event: QuitEvent) => {
    // Whoever holds the quit still works, and needs the lease for that.
    if (event.cancelled) return
    // Not `automationOwner()`: a lease whose confirmation has run out is still held, and keeps other computers waiting.
    if (!lease.snapshot().isOwner) return
    event.waitFor(withDeadline(clock, PATIENCE_MS, () => lease.stop()))
  }
