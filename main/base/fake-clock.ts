import { setImmediate as nextTurn } from 'node:timers/promises'
import { type Clock, clockOf } from './clock'
import type { Unsubscribe } from './events'

export interface FakeClock extends Clock {
  /** Lets time pass: timers run in their order, each followed by all that waited for it. */
  advance(milliseconds: number): Promise<void>
  /** Sets the wall clock as a person does; timers take no notice. */
  setTime(now: number): void
  /** Timers that still wait. */
  pending(): number
}

/** For tests: stands still until it is moved. */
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
      // Work that is under way arms its timers first.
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
