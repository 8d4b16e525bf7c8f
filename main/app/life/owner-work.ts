import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import { KovelaApiError } from '../../account/kovela-request'
import { classifyFollowUp } from '../../diagnostics/classify'
import { diag } from '../../diagnostics/diag'

/**
 * Logs a failure of work that comes again by itself. A backend out of reach is none: the work has not failed, and its
 * own entries tell of the connection.
 */
export function logRecurring(
  error: unknown,
  entry: Pick<DiagLogInput, 'area' | 'operation' | 'code' | 'message'>,
  classify = classifyFollowUp,
) {
  if (error instanceof KovelaApiError && error.code === 'NETWORK') return
  diag.log({ level: 'warn', ...entry, cls: classify(error) })
}

interface OwnerTickDeps {
  signedIn: () => boolean
  automationOwner: () => boolean
}

/**
 * Recurring work that only the computer with the automatic work may do, and one run at a time. What does not run leaves
 * no trace; the next period tries again.
 */
export function ownerTick(
  { signedIn, automationOwner }: OwnerTickDeps,
  work: () => Promise<void>,
  failed: (error: unknown) => void,
): () => Promise<void> {
  let running = false
  return async () => {
    if (running || !signedIn() || !automationOwner()) return
    running = true
    try {
      await work()
    } catch (error) {
      failed(error)
    } finally {
      running = false
    }
  }
}
