import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NO_DATA } from '../../shared/diagnostics/contract-shape'
import type { MarkerCheck, PauseReason } from '../../shared/diagnostics/log-record'
import { type FakeClock, fakeClock } from '../base/fake-clock'
import { makeUnreadable } from '../base/fake-unreadable'
import { Diagnostics } from './logger'

const MINUTE = 60_000
let directory: string
let clock: FakeClock
let diagnostics: Diagnostics

const open = (version = '1.0.0') => new Diagnostics({ directory, version, clock })
const drift = (code: PauseReason, operation = 'confirm', area = 'smartstore') =>
  diagnostics.log({ level: 'error', area, operation, code, message: '바뀜' })
const check = (verdict: Partial<MarkerCheck>): MarkerCheck => ({
  area: 'smartstore',
  operation: 'confirm',
  name: '발주확인 실행',
  ok: true,
  ...verdict,
})
const key = 'smartstore.confirm'

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue()
  directory = mkdtempSync(join(tmpdir(), 'diagnostics-test-'))
  clock = fakeClock()
  diagnostics = open()
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(directory, { recursive: true })
})

test('an automation waits only for what it needs on its own market', () => {
  drift('CONTRACT_CHANGED')
  drift('CONTRACT_CHANGED', 'product-excel')
  drift('CONTRACT_CHANGED', 'orders', 'toss')
  expect(diagnostics.blocked('smartstore', 'auto-order')).toBe(true)
  expect(diagnostics.blocked('smartstore', 'auto-cancel')).toBe(false)
  expect(diagnostics.blocked('toss', 'auto-order')).toBe(false)
  // Capabilities that only observe are never paused.
  expect(diagnostics.snapshot().pauseReasons).toEqual({ [key]: 'CONTRACT_CHANGED' })
  diagnostics.log({ level: 'info', area: 'smartstore', operation: 'confirm', code: 'SUCCESS', message: '' })
  expect(diagnostics.isPaused(key)).toBe(true)
  diagnostics.resume(key)
  expect(diagnostics.blocked('smartstore', 'auto-order')).toBe(false)
})

test('a pause outlives a start that could not read the file', async () => {
  drift('CONTRACT_CHANGED')
  diagnostics.persist()
  const heal = makeUnreadable(join(directory, 'diagnostics.json'))
  const unrelated = { level: 'info', area: 'smartstore', code: 'SUCCESS', message: '' } as const
  diagnostics = open()
  diagnostics.log({ ...unrelated, operation: 'confirm' })
  diagnostics.log({ ...unrelated, operation: 'orders' })
  heal()
  await clock.advance(1000)
  for (const each of [diagnostics, open()]) {
    expect(each.blocked('smartstore', 'auto-order')).toBe(true)
    expect(each.snapshot().pauseReasons).toEqual({ [key]: 'CONTRACT_CHANGED' })
    expect(each.healthRow('smartstore', 'orders')).toMatchObject({ lastCode: 'SUCCESS' })
  }
})

test('a pause by missing markers ends when all of them are back', () => {
  const other = { name: '발주확인 검증' }
  diagnostics.checks([check({ ok: false }), check({ ...other, ok: false })])
  drift('SELF_CHECK_FAILED')
  diagnostics.markSent(`${key}:drift:SELF_CHECK_FAILED`)
  expect(diagnostics.selfCheckFailed('smartstore', 'confirm')).toBe(true)

  diagnostics.checks([check({ status: 'unknown' }), check(other)])
  expect(diagnostics.isPaused(key)).toBe(true)
  expect(diagnostics.sent(`${key}:drift:SELF_CHECK_FAILED`)).toBeDefined()

  diagnostics.checks([check({}), check(other)])
  expect(diagnostics.isPaused(key)).toBe(false)
  expect(diagnostics.selfCheckFailed('smartstore', 'confirm')).toBe(false)
  expect(diagnostics.sent(`${key}:drift:SELF_CHECK_FAILED`)).toBeUndefined()
})

test.each<PauseReason[]>([
  ['CONTRACT_CHANGED', 'SELF_CHECK_FAILED'],
  ['SELF_CHECK_FAILED', 'CONTRACT_CHANGED'],
])('a contract change waits for a person (%s, then %s)', (...codes) => {
  for (const code of codes) drift(code)
  diagnostics.checks([check({ ok: false })])
  diagnostics.checks([check({})])
  expect(diagnostics.snapshot().pauseReasons).toEqual({ [key]: 'CONTRACT_CHANGED' })
  diagnostics.persist()
  expect(open().isPaused(key)).toBe(true)
})

test('a missing marker is not forgotten when a center that was away answers again', async () => {
  for (let failure = 0; failure < 3; failure++) {
    const away = { level: 'error', code: 'CONTRACT_CHANGED', message: '안내 화면', shape: NO_DATA } as const
    diagnostics.log({ ...away, area: 'smartstore', operation: 'confirm' })
    await clock.advance(5 * MINUTE)
  }
  expect(diagnostics.snapshot().pauseReasons).toEqual({ [key]: 'NO_DATA' })
  drift('SELF_CHECK_FAILED')
  diagnostics.touch('smartstore', 'confirm')
  expect(diagnostics.isPaused(key)).toBe(true)
})

test('a center is looked at once a day, and every half hour while it seems to change', async () => {
  expect(diagnostics.centerCheckDue('smartstore', 'markers')).toBe(true)
  diagnostics.markCenterChecked('smartstore', 'markers')
  await clock.advance(23 * 60 * MINUTE)
  expect(diagnostics.centerCheckDue('smartstore', 'markers')).toBe(false)
  expect(diagnostics.centerCheckDue('smartstore', 'assets')).toBe(true)
  drift('CONTRACT_CHANGED')
  expect(diagnostics.centerCheckDue('smartstore', 'markers')).toBe(true)
  diagnostics.markCenterChecked('smartstore', 'markers')
  await clock.advance(29 * MINUTE)
  expect(diagnostics.centerCheckDue('smartstore', 'markers')).toBe(false)
  clock.setTime(clock.now() - 60 * MINUTE)
  expect(diagnostics.centerCheckDue('smartstore', 'markers')).toBe(true)
})

test('a new version of a center script is told once, and stands in later entries', () => {
  expect(diagnostics.assets({ common: 'a1', Common: 'x', order: 'a b', constructor: 'c1' })).toBe(false)
  expect(diagnostics.assets({ common: 'a2' })).toBe(true)
  expect(diagnostics.assets({ common: 'a2' })).toBe(false)
  const { entries } = diagnostics.snapshot()
  expect(entries.map(({ code }) => code)).toEqual([
    'CENTER_ASSET_SEEN',
    'CENTER_ASSET_SEEN',
    'CENTER_ASSET_CHANGED',
  ])
  expect(drift('CONTRACT_CHANGED').centerAsset).toBe('common:a2,constructor:c1')
  expect(drift('CONTRACT_CHANGED', 'orders', 'toss').centerAsset).toBeUndefined()
})

test('an update gives everything another chance and keeps the history', () => {
  drift('CONTRACT_CHANGED')
  drift('CONTRACT_CHANGED', 'confirm', 'center')
  diagnostics.checks([check({ ok: false })])
  diagnostics.markCenterChecked('smartstore', 'markers')
  diagnostics.persist()
  diagnostics = open('1.0.1')
  expect(diagnostics.snapshot()).toMatchObject({
    health: [{ area: 'smartstore', paused: false, failures24h: 1 }],
    contractChecks: [],
    pauseReasons: {},
  })
  expect(diagnostics.centerCheckDue('smartstore', 'markers')).toBe(true)
})

test('an old pause without a reason heals by itself only when the log knows of no contract change', () => {
  for (const operation of ['confirm', 'orders']) {
    if (operation === 'orders') drift('CONTRACT_CHANGED', operation)
    drift('SELF_CHECK_FAILED', operation)
  }
  diagnostics.persist()
  const file = join(directory, 'diagnostics.json')
  const state = JSON.parse(readFileSync(file, 'utf8'))
  writeFileSync(file, JSON.stringify({ ...state, pauseReasons: {} }))
  expect(open().snapshot().pauseReasons).toEqual({
    'smartstore.confirm': 'SELF_CHECK_FAILED',
    'smartstore.orders': 'CONTRACT_CHANGED',
  })
})
