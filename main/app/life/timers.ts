import { DAY, HOUR, MINUTE } from '../../../shared/base/time'
import { Cleanup } from '../../base/cleanup'
import type { Clock } from '../../base/clock'
import { delayIn, jitteredInterval, spreadStart } from '../../market/jitter'
import { STARTUP_DELAY } from '../../market/market-limits'

type Timer = 'fill' | 'tossFill' | 'inspect' | 'rotate' | 'catalog' | 'catchUp' | 'logins' | 'maintenance'

interface Timetable {
  every: number
  /** When the first run comes; one period after the start unless given. */
  first?: number
  /** At that time only the periods begin. */
  firstWaits?: boolean
}

/** The first runs lie in windows of their own, so that a start does not send everything to the marketplaces at once. */
function timetables(): Map<Timer, Timetable> {
  const fillFirst = delayIn(STARTUP_DELAY.autoFill)
  return new Map<Timer, Timetable>([
    ['fill', { first: fillFirst, every: HOUR }],
    // A round there may outlast the hour, so the next one begins soon after it.
    ['tossFill', { first: fillFirst, firstWaits: true, every: 15 * MINUTE }],
    ['inspect', { every: 30 * MINUTE }],
    ['rotate', { first: delayIn(STARTUP_DELAY.rotate), every: 10 * MINUTE }],
    ['catalog', { first: delayIn(STARTUP_DELAY.catalog), every: 30 * MINUTE }],
    ['catchUp', { first: spreadStart(3 * MINUTE), every: 3 * MINUTE }],
    ['logins', { every: MINUTE }],
    ['maintenance', { every: DAY }],
  ])
}

/** Runs the recurring work of the application, signed in or not: each looks itself whether it may. Answers the end of it. */
export function startTimers(clock: Clock, work: Partial<Record<Timer, () => unknown>>): () => void {
  const cleanup = new Cleanup()
  for (const [name, { first, firstWaits, every }] of timetables()) {
    const run = work[name]
    if (run === undefined) continue
    const begin = () => cleanup.add(jitteredInterval(run, every, { clock }))
    if (first === undefined) begin()
    else {
      const firstRun = () => {
        begin()
        if (!firstWaits) run()
      }
      cleanup.add(clock.after(first, firstRun))
    }
  }
  return () => cleanup.run()
}
