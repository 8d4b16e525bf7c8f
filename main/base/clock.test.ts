/*
 * Checks the timers that `clockOf` builds, mostly on the fake clock, where time passes only
 * through `advance`. Many tests end by asking for `pending()`, because a timer left behind after
 * an abort, a deadline or a cancel would otherwise go unnoticed. Only the last test waits in real
 * time.
 */
import { expect, test } from 'vitest'
import { DeadlineError, systemClock, withDeadline } from './clock'
import { fakeClock } from './fake-clock'

test('timers run in their order as time passes, and not after they were cancelled', async () => {
  const clock = fakeClock(0)
  const seen: string[] = []
  const note = (what: string) => () => seen.push(`${what} ${clock.now()}`)
  const stop = clock.every(100, note('every'))
  clock.after(250, note('after'))
  // The second pair of brackets calls the returned function, so this timer is cancelled as soon as
  // it is set.
  clock.after(150, note('never'))()
  // The second sleep is set only after the first has ended at 50, so it is due at 150. That works
  // because `advance` gives awaiting code a turn before it picks the next timer.
  void clock.sleep(50).then(() => clock.sleep(100).then(note('slept')))

  await clock.advance(300)
  stop()
  await clock.advance(1000)

  expect(seen).toEqual(['every 100', 'slept 150', 'every 200', 'after 250', 'every 300'])
  expect(clock.pending()).toBe(0)
})

test('a person who sets the time moves no timer', async () => {
  const clock = fakeClock(10_000)
  let ran = false
  clock.after(100, () => (ran = true))
  // Timers count the time that passed, not the wall clock: after 99 ms the clock shows 5 + 99 =
  // 104, and the timer due at 100 still waits.
  clock.setTime(5)
  await clock.advance(99)
  expect([clock.now(), ran]).toEqual([104, false])
  await clock.advance(1)
  expect(ran).toBe(true)
})

test('a wait ends with its signal and leaves no timer behind', async () => {
  const clock = fakeClock()
  const leaving = new AbortController()
  // The second signal is aborted beforehand, so that sleep rejects without setting a timer.
  const waits = [clock.sleep(100, leaving.signal), clock.sleep(100, AbortSignal.abort(new Error('gone')))]
  leaving.abort(new Error('left'))
  expect(await Promise.allSettled(waits)).toMatchObject([
    { reason: { message: 'left' } },
    { reason: { message: 'gone' } },
  ])
  expect(clock.pending()).toBe(0)
})

test('work ends at its deadline, whether it heeds the signal or not', async () => {
  const clock = fakeClock()
  let told: unknown
  const deaf = withDeadline(clock, 100, (signal) => {
    signal.addEventListener('abort', () => (told = signal.reason))
    return new Promise(() => {})
  })
  // The expectation is attached before time moves, so that the rejection has a handler when it
  // comes.
  const outcome = expect(deaf).rejects.toMatchObject({ code: 'DEADLINE', cls: 'upstream' })
  await clock.advance(100)
  await outcome
  expect(told).toBeInstanceOf(DeadlineError)

  expect(await withDeadline(clock, 100, async () => 'in time')).toBe('in time')
  const caller = new AbortController()
  const left = withDeadline(clock, 100, () => new Promise(() => {}), caller.signal)
  caller.abort(new Error('left'))
  await expect(left).rejects.toThrow('left')
  expect(clock.pending()).toBe(0)
})

test('the system clock waits longer than a timer of Node can', async () => {
  let ran = false
  // One more than `LONGEST_TIMER` would already make Node run the work at once, well within the 20
  // ms below. The clock splits this wait, with 1001 ms left for the second timer.
  const cancel = systemClock.after(2 ** 31 + 1000, () => (ran = true))
  await systemClock.sleep(20)
  cancel()
  expect(ran).toBe(false)
})
