import { expect, test } from 'vitest'
import { fakeClock } from '../../base/fake-clock'
import { delayIn, jitter, jitteredInterval, rearmIntervalsAfterWake, spreadStart } from './jitter'

test.each([
  [() => jitter(60_000, () => 0), 51_000],
  [() => jitter(60_000, () => 1), 69_000],
  [() => spreadStart(180_000, () => 1), 270_000],
  [() => delayIn([1000, 2001], () => 0.5), 1501],
])('%s is %i', (delay, expected) => expect(delay()).toBe(expected))

test('each ring of a timer strays anew, and all get new times after a wake', async () => {
  const clock = fakeClock()
  const rings: string[] = []
  const interval = (name: string, ms: number, ...chances: number[]) =>
    jitteredInterval(() => rings.push(`${name} ${clock.now() - start}`), ms, {
      clock,
      random: () => chances.shift() ?? 0.5,
    })
  const start = clock.now()
  const stops = [interval('a', 1000, 0, 1), interval('b', 10_000)]
  interval('stopped', 1000)()
  await clock.advance(2500)
  expect(rings).toEqual(['a 850', 'a 2000'])
  const chances = [0.5, 0]
  expect(rearmIntervalsAfterWake([500, 700], () => chances.shift() ?? 0)).toBe(2)
  await clock.advance(600)
  expect(rings.slice(2)).toEqual(['b 3000', 'a 3100'])
  for (const stop of stops) stop()
  expect(clock.pending()).toBe(0)
  expect(rearmIntervalsAfterWake()).toBe(0)
})
