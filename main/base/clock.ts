import { CodedError } from './errors'
import type { Unsubscribe } from './events'

/** All code takes the time from a `Clock`, so that tests can control it (see fake-clock.ts). */
export interface Clock {
  /** Milliseconds since 1970. The person may change the time, even backwards. */
  now(): number
  /** Runs the work once, unless the returned function is called first. */
  after(milliseconds: number, work: () => void, options?: TimerOptions): Unsubscribe
  /** Runs the work repeatedly, the first time after one period. */
  every(milliseconds: number, work: () => void, options?: TimerOptions): Unsubscribe
  /** Rejects with the signal's reason if it is aborted first. */
  sleep(milliseconds: number, signal?: AbortSignal): Promise<void>
}

export interface TimerOptions {
  /** Does not keep the process running. */
  background?: boolean
}

/** Builds a complete clock from `now` and `after`. */
export function clockOf({ now, after }: Pick<Clock, 'now' | 'after'>): Clock {
  return {
    now,
    after,
    every(milliseconds, work, options) {
      let cancel: Unsubscribe
      const arm = () => {
        cancel = after(
          milliseconds,
          () => {
            // Set the next timer first, so that an error in the work does not end the series, and the work itself can
            // end it.
            arm()
            work()
          },
          options,
        )
      }
      arm()
      return () => cancel()
    },
    sleep: (milliseconds, signal) =>
      new Promise((resolve, reject) => {
        signal?.throwIfAborted()
        const aborted = () => {
          cancel()
          reject(signal?.reason)
        }
        const cancel = after(milliseconds, () => {
          signal?.removeEventListener('abort', aborted)
          resolve()
        })
        signal?.addEventListener('abort', aborted, { once: true })
      }),
  }
}

/** Node runs a timer at once if it is longer than this. */
const LONGEST_TIMER = 2 ** 31 - 1

export const systemClock: Clock = clockOf({
  now: Date.now,
  after(milliseconds, work, options) {
    let timer: NodeJS.Timeout
    const wait = (left: number) => {
      timer = setTimeout(
        () => (left > LONGEST_TIMER ? wait(left - LONGEST_TIMER) : work()),
        Math.min(left, LONGEST_TIMER),
      )
      if (options?.background) timer.unref()
    }
    wait(milliseconds)
    return () => clearTimeout(timer)
  },
})

export class DeadlineError extends CodedError {
  constructor(milliseconds: number) {
    super('DEADLINE', `No answer within ${milliseconds} ms`, { cls: 'upstream' })
  }
}

/**
 * Runs work with a time limit. Its signal is aborted at the deadline or together with `outer`. The returned promise
 * rejects at the same moment, even if the work ignores the signal.
 */
export async function withDeadline<Result>(
  clock: Clock,
  milliseconds: number,
  work: (signal: AbortSignal) => Promise<Result>,
  outer?: AbortSignal,
): Promise<Result> {
  outer?.throwIfAborted()
  const ended = new AbortController()
  const stop = () => ended.abort(outer?.reason)
  outer?.addEventListener('abort', stop, { once: true })
  const cancel = clock.after(milliseconds, () => ended.abort(new DeadlineError(milliseconds)))
  try {
    return await Promise.race([work(ended.signal), rejected(ended.signal)])
  } finally {
    cancel()
    outer?.removeEventListener('abort', stop)
  }
}

function rejected(signal: AbortSignal): Promise<never> {
  return new Promise((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true })
  })
}
