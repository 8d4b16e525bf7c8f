import { SECOND } from '../../../shared/base/time'
import type { QuitEvent } from '../../../platform/shell'
import { type Clock, withDeadline } from '../../base/clock'
import type { AutomationLeaseManager } from '../../market/automation-lease'

const PATIENCE_MS = 3 * SECOND

interface LeaseReturnDeps {
  clock: Clock
  lease: Pick<AutomationLeaseManager, 'stop' | 'snapshot'>
}

/** Gives the lease back before the application ends, so that another computer can do the automatic work at once. */
export const returnLease =
  ({ clock, lease }: LeaseReturnDeps) =>
  (event: QuitEvent) => {
    // Another listener delays the quit to finish its work, and needs the lease for that.
    if (event.cancelled) return
    // Not `automationOwner()`: it says no when the confirmation has run out, but the lease is still held.
    if (!lease.snapshot().isOwner) return
    event.waitFor(withDeadline(clock, PATIENCE_MS, () => lease.stop()))
  }
