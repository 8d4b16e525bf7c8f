import { expect, test } from 'vitest'
import { fakeClock } from '../../base/fake-clock'
import { startTimers } from './timers'

const MINUTE = 60_000

test('recurring work begins in its window, and nothing of it outlives the end', async () => {
  const clock = fakeClock()
  const start = clock.now()
  const runs: { name: string; minute: number }[] = []
  const run = (name: string) => () => void runs.push({ name, minute: (clock.now() - start) / MINUTE })
  const first = (name: string) => runs.find((one) => one.name === name)?.minute ?? 0
  const stop = startTimers(clock, { fill: run('fill'), tossFill: run('tossFill'), logins: run('logins') })
  await clock.advance(60 * MINUTE)
  expect(first('logins')).toBeLessThan(1.2)
  expect(first('fill')).toBeGreaterThanOrEqual(20)
  expect(first('fill')).toBeLessThanOrEqual(30)
  // One period after the first filling, not after the start.
  const wait = first('tossFill') - first('fill')
  expect(wait).toBeGreaterThan(12.7)
  expect(wait).toBeLessThan(17.3)
  stop()
  expect(clock.pending()).toBe(0)
})
