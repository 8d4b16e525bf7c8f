import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import { KovelaApiError } from '../../account/kovela-request'
import { Cleanup } from '../../base/cleanup'
import type { Clock } from '../../base/clock'
import { reportStray } from '../../base/errors'
import type { Unsubscribe } from '../../base/events'
import { classifyFollowUp } from '../../diagnostics/classify'
import { diag } from '../../diagnostics/diag'
import type { JitteredIntervals } from '../../market/traffic/jitter'

export interface RecurringWork {
  /** Names it when it fails. */
  name: string
  /** The period in milliseconds. Each one is up to 15 % shorter or longer, so that computers do not run in step. */
  every: number
  /**
   * When it runs first; after one period unless given. Take it from a window in `STARTUP_DELAY`: they keep a start from
   * sending everything to the marketplaces at once.
   */
  first?: number
  /** With this, nothing runs at `first` yet: the first period begins there. */
  firstWaits?: boolean
  /** The next run begins in its time although this one goes on. Otherwise it is left out. */
  mayOverlap?: true
  /** Whether it also runs while nobody is signed in, and whether on each computer or only on the lease's owner. */
  where: 'always' | 'signed-in' | 'owner'
  run: () => unknown
  /** Most work logs its failures with `logRecurring`. */
  failed?: (error: unknown) => void
}

interface RecurringWorkDeps {
  clock: Clock
  intervals: Pick<JitteredIntervals, 'jitteredInterval'>
  signedIn: () => boolean
  automationOwner: () => boolean
}

/** Runs the work again and again, as a rule never twice at a time. Returns what ends it. */
export function startRecurring(deps: RecurringWorkDeps, work: RecurringWork): Unsubscribe {
  const { clock, intervals, signedIn, automationOwner } = deps
  const { name, every, first, firstWaits, mayOverlap = false, where } = work
  const failed =
    work.failed ?? ((cause) => reportStray(new Error(`Recurring work failed: ${name}`, { cause })))
  let running = false
  const run = async () => {
    if (running && !mayOverlap) return
    if ((where !== 'always' && !signedIn()) || (where === 'owner' && !automationOwner())) return
    running = true
    try {
      await work.run()
    } catch (error) {
      failed(error)
    } finally {
      running = false
    }
  }

  const cleanup = new Cleanup()
  const begin = () => cleanup.add(intervals.jitteredInterval(() => void run(), every))
  if (first === undefined) begin()
  else {
    const firstRun = () => {
      begin()
      if (!firstWaits) void run()
    }
    cleanup.add(clock.after(first, firstRun))
  }
  return () => cleanup.run()
}

/**
 * Logs a failure of work that comes again by itself. Not when the backend could not be reached: the work is not to
 * blame, and the backend client logs the connection.
 */
export function logRecurring(
  error: unknown,
  entry: Pick<DiagLogInput, 'area' | 'operation' | 'code' | 'message'>,
  classify = classifyFollowUp,
) {
  if (error instanceof KovelaApiError && error.code === 'NETWORK') return
  diag.log({ level: 'warn', ...entry, cls: classify(error) })
}
