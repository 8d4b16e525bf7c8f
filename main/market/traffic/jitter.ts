import type { Clock } from '../../base/clock'
import type { Unsubscribe } from '../../base/events'
import { type DelayWindow, STARTUP_SPREAD_MS, TIMER_JITTER, WAKE_DELAY } from './market-limits'

/*
 * Computers that start or wake together, and the timers of one computer, must not all knock on the marketplaces in the
 * same second.
 */

export const between = ([min, max]: DelayWindow, random = Math.random) => min + random() * (max - min)

/** A random delay in whole milliseconds. */
export const delayBetween = (minMs: number, maxMs: number, random = Math.random) =>
  Math.round(between([minMs, maxMs], random))

export const delayIn = ([minMs, maxMs]: DelayWindow, random = Math.random) =>
  delayBetween(minMs, maxMs, random)

/** The delay before the first run of work that starts with the application. */
export const spreadStart = (ms = 0, random = Math.random) => delayBetween(ms, ms + STARTUP_SPREAD_MS, random)

/** The period, made up to 15% longer or shorter. */
export const jitter = (ms: number, random = Math.random) =>
  delayBetween(ms * (1 - TIMER_JITTER), ms * (1 + TIMER_JITTER), random)

type Rearm = (delay: number) => void

/** The timers of work that comes again and again. */
export class JitteredIntervals {
  readonly #running = new Set<Rearm>()

  constructor(private readonly deps: { clock: Pick<Clock, 'after'>; random?: () => number }) {}

  /** Runs the work again and again, the first time after one period. Returns the function that stops it. */
  readonly jitteredInterval = (work: () => void, ms: number): Unsubscribe => {
    const { clock, random } = this.deps
    let cancel: Unsubscribe | undefined
    const arm: Rearm = (delay) => {
      cancel?.()
      cancel = clock.after(delay, () => {
        // Set the next timer first, so that work that throws doesn't end the series, and work that stops it does.
        arm(jitter(ms, random))
        work()
      })
    }
    this.#running.add(arm)
    arm(jitter(ms, random))
    return () => {
      this.#running.delete(arm)
      cancel?.()
    }
  }

  /** Timers that became due while the computer slept would all fire at once, so each gets a new time. */
  readonly rearmIntervalsAfterWake = (window: DelayWindow = WAKE_DELAY.rearm) => {
    for (const arm of this.#running) arm(delayIn(window, this.deps.random))
  }
}
