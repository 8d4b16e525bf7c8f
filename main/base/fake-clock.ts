import { setImmediate as nextTurn } from 'node:timers/promises'
import { type Clock, clockOf } from './clock'
import type { Unsubscribe } from './events'

export interface FakeClock extends Clock {
  /** Moves the time forward: runs the timers in order, and after each one the code that awaited it. */
  advance(milliseconds: number): Promise<void>
  /** Changes the wall clock like a person does. Timers are not affected. */
  setTime(now: number): void
  /** The number of timers that have not run yet. */
  pending(): number
}

/** A clock for tests, which stands still until `advance` is called. */
export function fakeClock(start = 1_700_000_000_000): FakeClock {
  const timers = new Set<{ due: number; work: () => void }>()
  let passed = 0
  let offset = start

  const after = (milliseconds: number, work: () => void): Unsubscribe => {
    const timer = { due: passed + Math.max(0, milliseconds), work }
    timers.add(timer)
    return () => void timers.delete(timer)
  }

  const advance = async (milliseconds: number) => {
    const end = passed + milliseconds
    for (;;) {
      // Running work gets a turn to set its timers first.
      await nextTurn()
      const next = [...timers].filter(({ due }) => due <= end).toSorted((a, b) => a.due - b.due)[0]
      if (next === undefined) break
      timers.delete(next)
      passed = Math.max(passed, next.due)
      next.work()
    }
    passed = end
  }

  return {
    ...clockOf({ now: () => offset + passed, after }),
    advance,
    setTime: (now) => {
      offset = now - passed
    },
    pending: () => timers.size,
  }
}
