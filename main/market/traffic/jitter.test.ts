import { expect, test } from 'vitest'
import { fakeClock } from '../../base/fake-clock'
import { JitteredIntervals, delayIn, jitter, spreadStart } from './jitter'

test.each([
  [() => jitter(60_000, () => 0), 51_000],
  [() => jitter(60_000, () => 1), 69_000],
  [() => spreadStart(180_000, () => 1), 270_000],
  [() => delayIn([1000, 2001], () => 0.5), 1501],
])('%s is %i', (delay, expected) => expect(delay()).toBe(expected))

test('each ring of a timer strays anew, and all get new times after a wake', async () => {
  const clock = fakeClock()
  const rings: string[] = []
  const chances = [0, 0.5, 1]
  const intervals = new JitteredIntervals({ clock, random: () => chances.shift() ?? 0.5 })
  const interval = (name: string, ms: number) =>
    intervals.jitteredInterval(() => rings.push(`${name} ${clock.now() - start}`), ms)
  const start = clock.now()
  const stops = [interval('a', 1000), interval('b', 10_000)]
  await clock.advance(2500)
  expect(rings).toEqual(['a 850', 'a 2000'])
  interval('stopped', 1000)()
  chances.push(0.5, 0)
  intervals.rearmIntervalsAfterWake([500, 700])
  await clock.advance(600)
  expect(rings.slice(2)).toEqual(['b 3000', 'a 3100'])
  for (const stop of stops) stop()
  intervals.rearmIntervalsAfterWake()
  expect(clock.pending()).toBe(0)
})
