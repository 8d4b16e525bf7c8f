import { expect, test } from 'vitest'
import type { PowerService } from '../../../platform/shell'
import { Emitter } from '../../base/events'
import { fakeClock } from '../../base/fake-clock'
import { jitteredInterval } from '../../market/traffic/jitter'
import { Wake } from './wake'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

/** What the signed-in life hears of a computer that sleeps. */
function computer({ signedIn = true } = {}) {
  const clock = fakeClock()
  const told: string[] = []
  const events = { suspend: new Emitter(), resume: new Emitter(), unlock: new Emitter() }
  const power: Pick<PowerService, 'on'> = { on: (event, listener) => events[event].on(listener) }
  const network = { online: true }
  const tell = (what: string) => () => void told.push(what)
  const wake = new Wake({
    clock,
    power,
    online: () => network.online,
    heartbeat: tell('heartbeat'),
    life: { signedIn: () => signedIn, slept: tell('slept'), awake: tell('awake') },
  })
  return { clock, told, events, network, wake }
}

test.each([
  ['somebody is signed in', true, ['slept', 'heartbeat', 'awake']],
  ['nobody is', false, ['slept', 'heartbeat']],
])('after sleep everything connects again once, where %s', async (_, signedIn, expected) => {
  const { clock, told, events, wake } = computer({ signedIn })
  events.resume.emit()
  events.unlock.emit()
  expect(told).toEqual(['slept'])
  await clock.advance(2 * MINUTE)
  expect(told).toEqual(expected)
  wake.stop()
  expect(clock.pending()).toBe(0)
})

test('only sleep gives the timers new times, and no network means no connection', async () => {
  const { clock, told, events, network, wake } = computer()
  let runs = 0
  const stop = jitteredInterval(() => runs++, 24 * HOUR, { clock })
  network.online = false
  events.unlock.emit()
  await clock.advance(11 * MINUTE)
  expect([runs, told.length]).toEqual([0, 0])
  events.resume.emit()
  await clock.advance(11 * MINUTE)
  expect(runs).toBe(1)
  stop()
  wake.stop()
})
