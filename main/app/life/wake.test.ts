import { expect, test } from 'vitest'
import type { PowerService } from '../../../platform/shell'
import { Emitter } from '../../base/events'
import { fakeClock } from '../../base/fake-clock'
import { Wake } from './wake'

const MINUTE = 60_000

/** What the signed-in life hears of a computer that sleeps. */
function computer({ signedIn = true } = {}) {
  const clock = fakeClock()
  const told: string[] = []
  const events = {
    suspend: new Emitter(),
    resume: new Emitter(),
    unlock: new Emitter(),
    shutdown: new Emitter(),
  }
  const power: Pick<PowerService, 'on'> = { on: (event, listener) => events[event].on(listener) }
  const network = { online: true }
  const tell = (what: string) => () => void told.push(what)
  const wake = new Wake({
    clock,
    power,
    online: () => network.online,
    rearmIntervals: tell('timers'),
    heartbeat: tell('heartbeat'),
    life: { signedIn: () => signedIn, slept: tell('slept'), awake: tell('awake') },
  })
  return { clock, told, events, network, wake }
}

test.each([
  ['somebody is signed in', true, ['timers', 'slept', 'heartbeat', 'awake']],
  ['nobody is', false, ['timers', 'slept', 'heartbeat']],
])('after sleep everything connects again once, where %s', async (_, signedIn, expected) => {
  const { clock, told, events, wake } = computer({ signedIn })
  events.resume.emit()
  events.unlock.emit()
  expect(told).toEqual(['timers', 'slept'])
  await clock.advance(2 * MINUTE)
  expect(told).toEqual(expected)
  wake.stop()
  expect(clock.pending()).toBe(0)
})

test('only sleep gives the timers new times, and no network means no connection', async () => {
  const { clock, told, events, network, wake } = computer()
  network.online = false
  events.unlock.emit()
  await clock.advance(11 * MINUTE)
  expect(told).toEqual([])
  events.resume.emit()
  await clock.advance(11 * MINUTE)
  expect(told).toEqual(['timers', 'slept'])
  wake.stop()
})
