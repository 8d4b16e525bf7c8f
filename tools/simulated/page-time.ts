import type { Clock } from '../../main/base/clock'
import type { Unsubscribe } from '../../main/base/events'

/** What tells the scripts of a page the time and lets them wait: by this clock, and only until the page has ended. */
export function pageTime(clock: Clock, ended: AbortSignal) {
  const timers = new Map<number, Unsubscribe>()
  ended.addEventListener('abort', () => {
    for (const cancel of timers.values()) cancel()
  })
  let lastId = 0

  function setTimeout(work: (...given: unknown[]) => void, ms = 0, ...given: unknown[]): number {
    if (ended.aborted) return 0
    const id = ++lastId
    const run = () => {
      timers.delete(id)
      work(...given)
    }
    timers.set(id, clock.after(ms, run, { background: true }))
    return id
  }

  function clearTimeout(id = 0) {
    timers.get(id)?.()
    timers.delete(id)
  }

  return {
    setTimeout,
    clearTimeout,
    performance: { now: steadyTime(clock) },
    Date: new Proxy(Date, {
      construct: (target, given, self) =>
        Reflect.construct(target, given.length === 0 ? [clock.now()] : given, self),
      get: (target, name) => (name === 'now' ? () => clock.now() : Reflect.get(target, name)),
    }),
    AbortSignal: class extends AbortSignal {
      static override timeout(ms: number) {
        const limit = new AbortController()
        setTimeout(() => limit.abort(new DOMException('signal timed out', 'TimeoutError')), ms)
        return limit.signal
      }
    },
  }
}

/** Milliseconds that never go back, whatever somebody does to the clock. */
function steadyTime({ now }: Pick<Clock, 'now'>) {
  let passed = 0
  let seen = now()
  return () => {
    const time = now()
    passed += Math.max(0, time - seen)
    seen = time
    return passed
  }
}
