/*
 * Drives the watcher with fake timers through steady answers, a silence that ends in time and one
 * that does not.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { watchForSilence } from './silence'

afterEach(() => void vi.useRealTimers())

test('a browser hangs when it has answered nothing for two minutes', async () => {
  vi.useFakeTimers()
  let answers = true
  const hangs = vi.fn()
  const stop = watchForSilence(() => (answers ? Promise.resolve() : new Promise(() => {})), hangs)
  await vi.advanceTimersByTimeAsync(600_000)
  answers = false
  // Seven questions, 15 seconds apart, go unanswered; the eighth gets its answer and resets the
  // count.
  await vi.advanceTimersByTimeAsync(110_000)
  answers = true
  await vi.advanceTimersByTimeAsync(60_000)
  expect(hangs).not.toHaveBeenCalled()
  answers = false
  // Eight go unanswered, and the ninth tick calls `hangs`.
  await vi.advanceTimersByTimeAsync(150_000)
  expect(hangs).toHaveBeenCalledOnce()
  stop()
})
