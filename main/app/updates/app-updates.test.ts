import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MisplacedError } from '../../../platform/desktop/updates/installer'
import type { UpdateEvent } from '../../../platform/desktop/updates/update-engine'
import { MINUTE, SECOND } from '../../../shared/base/time'
import { fakeClock } from '../../base/fake-clock'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import { AppUpdates } from './app-updates'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'app-updates-'))
  recordedLog()
})
afterEach(() => {
  configureDiagnostics()
  rmSync(folder, { recursive: true })
})

/** An installed copy for which the feed has version 2.0.0, or what `found` says. */
function installed({
  found = 'newer',
  unattended = true,
  version = '1.0.0',
}: {
  found?: 'newer' | 'nothing' | Error
  unattended?: boolean
  version?: string
} = {}) {
  const clock = fakeClock()
  const state = { busy: false, idle: 0 as number | undefined, draftedAt: undefined as number | undefined }
  const notices: string[] = []
  const installs: string[] = []
  let tell: (event: UpdateEvent) => void = () => {}
  const check = vi.fn(async () => {
    if (found instanceof Error) {
      tell({ kind: 'error', error: found })
      throw found
    }
    tell(found === 'newer' ? { kind: 'available', version: '2.0.0' } : { kind: 'none' })
  })
  const stop = vi.fn()
  const updates = new AppUpdates({
    clock,
    version,
    engine: {
      on: (listener) => {
        tell = listener
        return () => {}
      },
      check,
      quitAndInstall: (form) => void installs.push(form),
      unattended: () => unattended,
      stop,
    },
    busy: () => state.busy,
    idleSeconds: async () => state.idle,
    draftedAt: () => state.draftedAt,
    beforeUnattendedRestart: () => void notices.push('hidden'),
    notice: ({ notificationId }) => void notices.push(notificationId),
    changed() {},
    file: join(folder, 'update-restart.json'),
  })
  updates.start()
  const downloaded = async () => {
    await updates.check()
    tell({ kind: 'progress', percent: 41.6 })
    expect(updates.snapshot()).toMatchObject({ status: 'downloading', message: '다운로드 중 42%' })
    tell({ kind: 'downloaded', version: '2.0.0' })
  }
  return {
    clock,
    state,
    notices,
    installs,
    updates,
    check,
    stop,
    downloaded,
    tell: (event: UpdateEvent) => tell(event),
  }
}

test('looks 30 seconds after the start and every 10 minutes, one check at a time', async () => {
  const { clock, updates, check } = installed({ found: 'nothing' })
  await clock.advance(29 * SECOND)
  expect(check).not.toHaveBeenCalled()
  await clock.advance(SECOND)
  expect([check.mock.calls.length, updates.snapshot().status]).toEqual([1, 'latest'])
  await Promise.all([updates.check(), updates.check()])
  expect(check).toHaveBeenCalledTimes(2)
  await clock.advance(10 * MINUTE)
  expect(check).toHaveBeenCalledTimes(3)
  updates.stop()
  expect(clock.pending()).toBe(0)
})

test('a restart waits for running work, and a quit meanwhile becomes one', async () => {
  const { clock, state, notices, installs, updates, downloaded, tell } = installed()
  await downloaded()
  state.busy = true
  updates.restart()
  updates.restart()
  const cancel = vi.fn()
  updates.beforeQuit({ cancel, waitFor() {}, cancelled: false })
  // Neither a late progress event nor a failure takes the downloaded version away.
  tell({ kind: 'progress', percent: 7 })
  tell({ kind: 'error', error: new Error('late') })
  await clock.advance(5 * SECOND)
  expect([updates.snapshot().status, cancel.mock.calls.length, installs]).toEqual(['deferred', 1, []])
  // One order has been bought, and the next one follows.
  state.busy = false
  await clock.advance(SECOND)
  state.busy = true
  await clock.advance(SECOND)
  expect(installs).toEqual([])
  state.busy = false
  await clock.advance(5 * SECOND)
  expect([installs, notices]).toEqual([['attended'], ['app-update-ready:2.0.0', 'app-update-deferred:2.0.0']])
  updates.stop()
})

test('a shutdown of the computer is not held up, and installs nothing', async () => {
  const { state, updates, downloaded, stop } = installed()
  await downloaded()
  state.busy = true
  updates.giveWay()
  const cancel = vi.fn()
  updates.beforeQuit({ cancel, waitFor() {}, cancelled: false })
  expect([cancel.mock.calls.length, stop.mock.calls.length]).toEqual([0, 1])
})

test('an unfinished answer to a customer holds up a restart that the seller has not asked for', async () => {
  const one = installed()
  await one.downloaded()
  Object.assign(one.state, { idle: 3600, draftedAt: one.clock.now() })
  await one.clock.advance(60 * MINUTE)
  expect(one.installs).toEqual([])
  one.state.draftedAt = undefined
  await one.clock.advance(MINUTE)
  expect(one.installs).toEqual(['silent'])

  const forced = installed()
  await forced.downloaded()
  forced.state.draftedAt = forced.clock.now()
  await forced.updates.forceCheck()
  forced.updates.applyForced()
  await forced.clock.advance(9 * MINUTE)
  expect(forced.installs).toEqual([])
  // The maker may have grave reasons.
  await forced.clock.advance(MINUTE)
  expect(forced.installs).toEqual(['attended'])
})

test('restarts by itself when nobody has used the computer for 10 minutes, once for each version', async () => {
  const one = installed()
  await one.downloaded()
  one.state.idle = 3600
  await one.clock.advance(9 * MINUTE)
  expect(one.installs).toEqual([])
  one.state.busy = true
  await one.clock.advance(5 * MINUTE)
  one.state.busy = false
  await one.clock.advance(MINUTE)
  expect([one.installs, one.notices.slice(1)]).toEqual([['silent'], ['hidden']])
  one.updates.stop()

  // The installation has failed, and the old version is running again.
  const again = installed()
  await again.downloaded()
  again.state.idle = 3600
  await again.clock.advance(30 * MINUTE)
  expect(again.installs).toEqual([])
  expect(again.notices).toEqual(['app-update-ready:2.0.0', 'app-update-failed:2.0.0'])
  again.updates.restart()
  expect(again.installs).toEqual(['attended'])
  again.updates.stop()
})

test('tells of a restart by itself when the new version runs, once', async () => {
  const old = installed()
  await old.downloaded()
  old.state.idle = 3600
  await old.clock.advance(11 * MINUTE)
  expect(old.installs).toEqual(['silent'])
  old.updates.stop()
  for (const told of [['app-update-auto:2.0.0'], []]) {
    const updated = installed({ version: '2.0.0', found: 'nothing' })
    await updated.clock.advance(MINUTE)
    expect(updated.notices).toEqual(told)
    updated.updates.stop()
  }
})

test.each([
  ['the system does not tell who uses it', { idle: undefined, unattended: true }],
  ['a person would have to type a password', { idle: 3600, unattended: false }],
])('never restarts by itself where %s', async (_, { idle, unattended }) => {
  const { clock, state, installs, updates, downloaded } = installed({ unattended })
  await downloaded()
  state.idle = idle
  await clock.advance(30 * MINUTE)
  expect(installs).toEqual([])
  updates.stop()
})

test('a package that is gone when it should be installed is downloaded again', async () => {
  const { installs, updates, downloaded, tell } = installed()
  await downloaded()
  updates.restart()
  tell({ kind: 'error', error: new Error('changed') })
  await downloaded()
  updates.restart()
  expect(installs).toEqual(['attended', 'attended'])
  updates.stop()
})

test('an update that the maker asks for is installed as soon as it is there; else the wish is forgotten', async () => {
  const wanted = installed()
  expect((await wanted.updates.forceCheck()).status).toBe('downloading')
  wanted.tell({ kind: 'downloaded', version: '2.0.0' })
  expect(wanted.installs).toEqual(['attended'])
  wanted.updates.stop()

  for (const found of ['nothing', new Error('offline')] as const) {
    const { updates, tell, installs } = installed({ found })
    await updates.forceCheck()
    tell({ kind: 'available', version: '2.0.0' })
    tell({ kind: 'downloaded', version: '2.0.0' })
    expect(installs).toEqual([])
    updates.stop()
  }
})

test('a seller whose copy cannot be replaced where it stands hears what to do', async () => {
  const { updates, notices } = installed({ found: new MisplacedError() })
  expect((await updates.check()).message).toContain('응용 프로그램 폴더로 옮긴')
  expect(notices).toEqual(['app-update-misplaced:1.0.0'])
  updates.stop()
})
