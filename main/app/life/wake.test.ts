import { expect, test } from 'vitest'
import type { PowerService } from '../../../platform/shell'
import { Emitter } from '../../base/events'
import { fakeClock } from '../../base/fake-clock'
import { jitteredInterval } from '../../market/jitter'
import { Wake } from './wake'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

/** A computer whose lease says that it did the automatic work before it slept. */
function computer({ signedIn = true, isOwner = true } = {}) {
  const clock = fakeClock()
  const told: string[] = []
  const events = { suspend: new Emitter(), resume: new Emitter(), unlock: new Emitter() }
  const power: Pick<PowerService, 'on'> = { on: (event, listener) => events[event].on(listener) }
  const lease = { heartbeat: async () => void told.push('heartbeat'), snapshot: () => ({ isOwner }) }
  const network = { online: true }
  const wake = new Wake({
    clock,
    power,
    online: () => network.online,
    signedIn: () => signedIn,
    lease,
    orders: { refreshOrdersAfterWake: () => void told.push('orders') },
    inquiries: { refreshInquiriesAfterWake: () => void told.push('inquiries') },
    services: {},
    settingsSync: { triggerSync: async () => {} },
    loginContinue: { check: async (trigger) => void told.push(`${trigger} check`) },
    forgetLoginChecks: () => void told.push('forget checks'),
  })
  return { clock, told, events, network, wake }
}

const CONNECTED = ['heartbeat', 'forget checks', 'wake check']

test.each([
  ['the owner', {}, ['orders', 'inquiries', ...CONNECTED]],
  ['a computer beside it', { isOwner: false }, CONNECTED],
  ['a signed-out one', { signedIn: false }, ['heartbeat']],
])('after sleep %s connects again once', async (_, options, expected) => {
  const { clock, told, events, wake } = computer(options)
  events.resume.emit()
  events.unlock.emit()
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
