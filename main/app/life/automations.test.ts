/*
 * These tests cover three rules of the automatic work: what follows a collection of orders, when a
 * recurring tick may start its work, and how automatic orders are turned off for one store.
 * Ownership, sign-in and settings are plain values handed in as functions, so a test can change
 * them between two calls. The log is recorded anew for each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { migrateAppSettings } from '../../../shared/account/app-settings'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import { KovelaApiError } from '../../account/kovela-request'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import { afterCollection, disableStore } from './after-collection'
import { ownerTick } from './owner-work'

let log: DiagLogInput[]
beforeEach(() => {
  log = recordedLog()
})
afterEach(() => configureDiagnostics())

const offline = new KovelaApiError(0, 'NETWORK', '서버에 연결할 수 없습니다')

test('after a collection the owner cancels, buys and registers, whatever fails; all look at their logins', async () => {
  const ran: string[] = []
  const automation = (name: string, failure?: Error) => ({
    async run() {
      ran.push(name)
      if (failure) throw failure
    },
    stop() {},
  })
  const services = {
    autoCancel: automation('cancel', new Error('x'.repeat(300))),
    autoOrder: { ...automation('order', offline), manual() {} },
    autoInvoice: automation('invoice'),
  }
  const check = vi.fn(async () => {})
  const collected = (owner: boolean) =>
    afterCollection({ automationOwner: () => owner, services, loginContinue: { check } })()
  // Neither call is awaited. The login check is asked for both times, with or without ownership,
  // while the automations run for the owner alone.
  collected(false)
  collected(true)
  expect(check.mock.calls).toEqual([['collector'], ['collector']])
  // The automations go on after the call has returned, so the test waits until all three have had
  // their turn, two of them failing.
  await vi.waitFor(() => expect(ran).toEqual(['cancel', 'order', 'invoice']))
  // The order automation failed too, but with a network error, which leaves no entry. The message
  // of the other is cut from 300 letters to 160.
  expect(log).toEqual([
    expect.objectContaining({
      code: 'AUTO_CANCEL_FAILED',
      message: `자동 취소 실행 실패: ${'x'.repeat(160)}`,
    }),
  ])
})

test('recurring work runs once at a time, and only on the signed-in owner', async () => {
  const may = { signedIn: true, owner: true }
  const failed = vi.fn()
  // Settles the promise of the latest run: with an error it rejects, without one it resolves. Each
  // call of `work` replaces it.
  let end = (_error?: Error) => {}
  const work = vi.fn(
    () => new Promise<void>((resolve, reject) => (end = (error) => (error ? reject(error) : resolve()))),
  )
  const tick = ownerTick({ signedIn: () => may.signedIn, automationOwner: () => may.owner }, work, failed)
  may.owner = false
  await tick()
  may.owner = true
  may.signedIn = false
  await tick()
  expect(work).not.toHaveBeenCalled()
  may.signedIn = true
  const first = tick()
  // The first run is still pending, so this tick returns without calling `work` again.
  await tick()
  expect(work).toHaveBeenCalledOnce()
  end(offline)
  await first
  expect(failed).toHaveBeenCalledWith(offline)
  // The failure has cleared the running mark. The tick calls `work` before it first waits, so
  // `end` below already belongs to this second run.
  const next = tick()
  end()
  await next
  expect(work).toHaveBeenCalledTimes(2)
})

test('automatic orders are turned off for one store, and nothing else changes', () => {
  const setting = { enabled: true, minMarginRate: 7, enabledAt: 1 }
  // The computed key makes `__proto__` an ordinary entry of its own instead of setting the
  // prototype.
  const settings = {
    ...migrateAppSettings({}, 0),
    autoOrderStores: { one: setting, ['__proto__']: setting, off: { ...setting, enabled: false } },
  }
  const setSettings = vi.fn()
  const store = { getSettings: () => settings, setSettings }
  // None of these may cause a write: the first has no entry, the second is off already, and
  // `constructor` is found only on the prototype of the object.
  for (const storeId of ['unknown', 'off', 'constructor']) disableStore(store, storeId)
  expect(setSettings).not.toHaveBeenCalled()
  disableStore(store, 'one')
  expect(setSettings).toHaveBeenCalledWith({
    autoOrderStores: { ...settings.autoOrderStores, one: { ...setting, enabled: false } },
  })
})
