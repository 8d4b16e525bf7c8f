/*
 * Exercises the small helpers of this folder that other code leans on when something fails or
 * overlaps: event listeners, clean-up, call contexts, error codes and spaced work. Each test
 * provokes a bad moment, such as a throwing listener or a late end, and compares the whole
 * recorded sequence, so a wrong order fails as well as a missing entry.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { CallContext } from './call-context'
import { Cleanup } from './cleanup'
import { CodedError, codeOf, publicCodeOf } from './errors'
import { Emitter } from './events'
import { fakeClock } from './fake-clock'
import { Spaced } from './spaced'

/**
 * Stray errors end in `console.error`, so this mutes them and lets the listener test count them.
 * `mockClear` resets only the count between tests and keeps the console muted.
 */
const stray = vi.spyOn(console, 'error').mockImplementation(() => {})
afterEach(() => stray.mockClear())

test('a listener that throws or leaves takes nothing from the others', () => {
  const event = new Emitter<number>()
  const seen: string[] = []
  const same = (value: number) => void seen.push(`same ${value}`)
  event.on(() => {
    throw new Error('broken')
  })
  const leave = event.on(same)
  event.on(same)
  // This listener removes the one after it during the emit. That one is in the copied list but no
  // longer in the set, so it is skipped: two entries "same 1", not three.
  event.on((value) => {
    seen.push(`last ${value}`)
    leaveNext()
  })
  const leaveNext = event.on(same)

  event.emit(1)
  leave()
  // The second call finds its entry gone. It must not remove the other registration of the same
  // function, which still gives "same 2".
  leave()
  event.emit(2)

  expect(seen).toEqual(['same 1', 'same 1', 'last 1', 'same 2', 'last 2'])
  expect(stray).toHaveBeenCalledTimes(2)
})

test('clean-up runs every end once, the latest first, and ends what comes late at once', () => {
  const cleanup = new Cleanup()
  const seen: string[] = []
  cleanup.add(() => seen.push('first'))
  cleanup.add(
    () => seen.push('second'),
    () => {
      throw new Error('broken')
    },
  )
  cleanup.run()
  cleanup.run()
  cleanup.add(() => seen.push('late'))
  expect(seen).toEqual(['second', 'first', 'late'])
})

test('a call keeps its context through waits and timers, until it leaves it', async () => {
  const context = new CallContext<string>()
  const seen = await context.run('outer', async () => {
    await sleep(1)
    // Not awaited yet, so both inner calls wait on their timers at the same time as the outer one
    // goes on. Values kept in a plain variable would mix here.
    const inner = context.run('inner', async () => {
      await sleep(1)
      return context.get()
    })
    const left = context.leave(async () => {
      await sleep(1)
      return context.get()
    })
    return [await inner, await left, context.get()]
  })
  expect([...seen, context.get()]).toEqual(['inner', undefined, 'outer', undefined])
})

test('only codes of error classes that allow it may be told outside', () => {
  class LoginError extends CodedError {
    override readonly publicCode = true
  }
  const cases = [
    new LoginError('LOGIN_FAILED', 'no'),
    new CodedError('DEADLINE', 'late'),
    Object.assign(new Error('refused'), { code: 'ECONNREFUSED' }),
    'LOGIN_FAILED',
  ]
  expect(cases.map(publicCodeOf)).toEqual(['LOGIN_FAILED', undefined, undefined, undefined])
  expect(cases.map(codeOf)).toEqual(['LOGIN_FAILED', 'DEADLINE', 'ECONNREFUSED', undefined])
})

test('work that is asked for often runs at once, and once more for all that came meanwhile', async () => {
  const clock = fakeClock()
  let count = 0
  const spaced = new Spaced({ clock, milliseconds: 500, work: () => count++ })
  const counts: number[] = []
  // The calls come at 0, 100, 200, 500, 2500 and 2500 ms. The first runs at once, and those at 100
  // and 200 share the run at 500. The call at 500 gets its run during the long wait, and the one
  // at 2500 runs at once, which makes 4. The last is still waiting when `stop` drops it.
  for (const wait of [0, 100, 100, 300, 2000, 0]) {
    await clock.advance(wait)
    spaced.run()
    counts.push(count)
  }
  spaced.stop()
  await clock.advance(1000)
  spaced.run()
  expect([...counts, count, clock.pending()]).toEqual([1, 1, 1, 2, 4, 4, 4, 0])
})
