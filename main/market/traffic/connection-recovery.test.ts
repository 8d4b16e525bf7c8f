import { expect, test } from 'vitest'
import { fakeClock } from '../../base/fake-clock'
import { WakeRecovery } from './connection-recovery'

test.each([
  [0, 3],
  [10, 13],
  [600, undefined],
])('with the network back after %i s it connects once, after %s s', async (back, expected) => {
  const clock = fakeClock()
  const start = clock.now()
  const connected: number[] = []
  const recovery = new WakeRecovery({
    clock,
    online: () => clock.now() - start >= back * 1000,
    reconnect: () => connected.push((clock.now() - start) / 1000),
  })
  const both = Promise.all([recovery.trigger(), recovery.trigger()])
  await clock.advance(130_000)
  await both
  expect(connected).toEqual(expected === undefined ? [] : [expected])
  expect(clock.pending()).toBe(0)
})
