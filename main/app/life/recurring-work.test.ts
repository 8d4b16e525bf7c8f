/*
 * These tests run startRecurring on a fake clock, so that hours pass at once. They check when the
 * first run comes, who may run what, and whether a run may begin while the last one goes on.
 * Periods are jittered, so the tests allow ranges instead of exact times. A shared helper supplies
 * the clock, the changeable sign-in and ownership, and a start function with defaults.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeClock } from '../../base/fake-clock'
import { JitteredIntervals, delayIn } from '../../market/traffic/jitter'
import { STARTUP_DELAY } from '../../market/traffic/market-limits'
import { type RecurringWork, startRecurring } from './recurring-work'

const MINUTE = 60_000

/** A computer on which somebody is signed in and that does the automatic work, unless told otherwise. */
function computer({ signedIn = true, owner = true } = {}) {
  const clock = fakeClock()
  const may = { signedIn, owner }
  const intervals = new JitteredIntervals({ clock })
  // Fills in a period of one minute and work that runs everywhere; what the test passes overrides
  // that. The work is also stopped when the test fails halfway.
  const start = (work: Partial<RecurringWork>) => {
    const stop = startRecurring(
      { clock, intervals, signedIn: () => may.signedIn, automationOwner: () => may.owner },
      { name: 'work', every: MINUTE, where: 'always', run: () => {}, ...work },
    )
    onTestFinished(stop)
    return stop
  }
  return { clock, may, start }
}

test('recurring work begins in its window, and nothing of it outlives the end', async () => {
  const { clock, start } = computer()
  const begun = clock.now()
  const runs: { name: string; minute: number }[] = []
  // Notes the time in minutes since the start on the fake clock.
  const run = (name: string) => () => void runs.push({ name, minute: (clock.now() - begun) / MINUTE })
  const firstOf = (name: string) => runs.find((one) => one.name === name)?.minute ?? 0
  const first = delayIn(STARTUP_DELAY.autoFill)
  const stops = [
    start({ run: run('fill'), every: 60 * MINUTE, first }),
    start({ run: run('soon after'), every: 15 * MINUTE, first, firstWaits: true }),
    start({ run: run('logins'), every: MINUTE }),
  ]
  await clock.advance(60 * MINUTE)
  expect(firstOf('logins')).toBeLessThan(1.2)
  expect(firstOf('fill')).toBeGreaterThanOrEqual(20)
  expect(firstOf('fill')).toBeLessThanOrEqual(30)
  // One period after the first filling, not after the start.
  const wait = firstOf('soon after') - firstOf('fill')
  // The bounds leave about 15 percent to either side of the 15 minutes, which is 12.75 to 17.25.
  expect(wait).toBeGreaterThan(12.7)
  expect(wait).toBeLessThan(17.3)
  for (const stop of stops) stop()
  // A timer left behind by any of the three would still be pending here.
  expect(clock.pending()).toBe(0)
})

test.each([
  ['nobody is signed in', { signedIn: false }, ['always']],
  ['another computer does the automatic work', { owner: false }, ['always', 'signed-in']],
  ['this computer does it', {}, ['always', 'signed-in', 'owner']],
] as const)('where %s, this runs: %j', async (_, options, expected) => {
  const { clock, start } = computer(options)
  const ran: string[] = []
  for (const where of ['always', 'signed-in', 'owner'] as const) {
    start({ where, run: () => ran.push(where) })
  }
  // Long enough for the first run of a one-minute period, even when the jitter lengthens it.
  await clock.advance(1.2 * MINUTE)
  // Compared as sets, because neither the order nor a repeated run matters here.
  expect(new Set(ran)).toEqual(new Set(expected))
})

test('only work that may overlap begins again while it goes on', async () => {
  const { clock, start } = computer()
  // Never settles, so each run counts as going on until the test ends.
  const never = () => new Promise<void>(() => {})
  const [once, often] = [vi.fn(never), vi.fn(never)]
  start({ run: once })
  start({ run: often, mayOverlap: true })
  await clock.advance(5 * MINUTE)
  expect(once).toHaveBeenCalledOnce()
  // Even at 1.2 minutes for each period, four runs fit into five minutes.
  expect(often.mock.calls.length).toBeGreaterThan(3)
})

test('recurring work runs once at a time, also after a failure', async () => {
  const { clock, start } = computer()
  const failed = vi.fn()
  let end = (_error?: Error) => {}
  const run = vi.fn(
    () => new Promise<void>((resolve, reject) => (end = (error) => (error ? reject(error) : resolve()))),
  )
  const stop = start({ where: 'owner', run, failed })
  // Several periods pass while the first run is pending, and none of them starts another.
  await clock.advance(5 * MINUTE)
  expect(run).toHaveBeenCalledOnce()
  const error = new Error('offline')
  end(error)
  // One more period after the failure is enough for the next run. That one stays pending, so the
  // count stops at two.
  await clock.advance(1.2 * MINUTE)
  expect(failed).toHaveBeenCalledExactlyOnceWith(error)
  expect(run).toHaveBeenCalledTimes(2)
  stop()
})
