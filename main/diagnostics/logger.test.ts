import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DiagLogEntry, DiagLogInput } from '../../shared/diagnostics/log-record'
import { type FakeClock, fakeClock } from '../base/fake-clock'
import { Diagnostics } from './logger'
import { sanitize } from './sanitize'

const MINUTE = 60_000
const start = Date.parse('2024-05-20T10:00:00Z')
let directory: string
let clock: FakeClock
let diagnostics: Diagnostics

const open = () => new Diagnostics({ directory, version: '1.0.0', clock })
const lines = (date = '2024-05-20'): DiagLogEntry[] =>
  readFileSync(join(directory, 'logs', `diag-${date}.jsonl`), 'utf8')
    .split('\n')
    .filter((line) => line !== '')
    .map((line) => JSON.parse(line))
const saved = () => JSON.parse(readFileSync(join(directory, 'diagnostics.json'), 'utf8'))

const entry = (fields: Partial<DiagLogInput> = {}): DiagLogInput => ({
  level: 'warn',
  area: 'smartstore',
  operation: 'orders',
  code: 'READ_FAILED',
  message: '읽지 못함',
  ...fields,
})
const success = (fields: Partial<DiagLogInput> = {}) => entry({ level: 'info', code: 'SUCCESS', ...fields })

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue()
  directory = mkdtempSync(join(tmpdir(), 'diagnostics-test-'))
  clock = fakeClock(start)
  diagnostics = open()
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(directory, { recursive: true })
})

test.each([
  ['mina@example.com 님', '[이메일 삭제] 님'],
  ['010-1234-5678', '[전화 삭제]'],
  ['+82 010 1234 5678', '[전화 삭제]'],
  ['+82 10-1234-5678', '[전화 삭제]'],
  ['주문 123456789', '주문 [번호 삭제]'],
  ['상품 12345678', '상품 12345678'],
])('"%s" is kept as "%s"', (text, kept) => {
  expect(sanitize(text)).toBe(kept)
})

test('an entry keeps what helps to find a fault, and nothing that tells a person', () => {
  const given = entry({
    // A very long text must not slow down the application.
    message: 'x'.repeat(1_000_000),
    storeId: 'store-a.b!',
    ref: '2024-0001-2345',
    http: { method: 'GET', path: '/api/products/123456?page=2#top', status: 0 },
    durationMs: -1,
    expected: 'mina@example.com',
  })
  const stored = {
    ts: start,
    level: 'warn',
    area: 'smartstore',
    operation: 'orders',
    code: 'READ_FAILED',
    message: 'x'.repeat(500),
    storeTail: 'ab',
    ref: '2345',
    http: { method: 'GET', path: '/api/products/:id', status: 0 },
    expected: '[이메일 삭제]',
    durationMs: 0,
    cls: 'unknown',
  }
  expect(diagnostics.log(given)).toEqual(stored)
  expect(lines()).toEqual([stored])
  expect(diagnostics.log(entry({ http: { method: '', path: '?a=1' } }))).not.toHaveProperty('http')
})

test('a success is written once an hour, and at once after a failure', async () => {
  diagnostics.log(success())
  await clock.advance(59 * MINUTE)
  diagnostics.log(success())
  expect(lines()).toHaveLength(1)
  expect(diagnostics.healthRow('smartstore', 'orders')?.lastSuccessAt).toBe(clock.now())
  await clock.advance(MINUTE)
  diagnostics.log(success())
  diagnostics.log(entry())
  diagnostics.log(success())
  expect(lines().map(({ code }) => code)).toEqual(['SUCCESS', 'SUCCESS', 'READ_FAILED', 'SUCCESS'])

  // After a restart the same hour still counts.
  diagnostics.persist()
  open().log(success())
  expect(lines()).toHaveLength(4)
})

test('a touch of known health stays in memory and is saved once a minute', async () => {
  diagnostics.touch('smartstore', 'orders')
  expect(lines()).toMatchObject([{ code: 'SUCCESS', message: '정상 확인' }])
  await clock.advance(0)
  const savedRow = saved().health[0]
  await clock.advance(30_000)
  diagnostics.touch('smartstore', 'orders')
  await clock.advance(0)
  expect(saved().health[0]).toEqual(savedRow)
  await clock.advance(30_000)
  diagnostics.touch('smartstore', 'orders')
  await clock.advance(0)
  expect(saved().health[0].lastSuccessAt).toBe(clock.now())
  expect(lines()).toHaveLength(1)
})

const notFound = (method?: string) =>
  entry({
    level: 'error',
    code: 'CONTRACT_CHANGED',
    expected: 'known path HTTP 404',
    http: { method, status: 404 },
  })

test('a known path must stay gone for a while before reading it is given up; a write is not tried again', async () => {
  const reads = [diagnostics.log(notFound('GET'))]
  for (let turn = 0; turn < 2; turn++) {
    await clock.advance(4 * MINUTE)
    reads.push(diagnostics.log(notFound()))
  }
  expect(reads.map(({ cls }) => cls)).toEqual(['upstream', 'upstream', 'upstream'])
  expect(reads[2]?.message).toBe(
    '읽지 못함 — 성공 없이 이어진 경로 없음 응답 3번째라 일시 오류로 보고 자동 처리는 멈추지 않음(3번·10분 이상 이어지면 멈춤)',
  )
  expect(diagnostics.isPaused('smartstore.orders')).toBe(false)
  expect(diagnostics.drifting('smartstore')).toBe(false)

  diagnostics.touch('smartstore', 'orders')
  await clock.advance(3 * MINUTE)
  expect(diagnostics.log(notFound()).cls).toBe('upstream')
  diagnostics.log(notFound())
  await clock.advance(10 * MINUTE)
  expect(diagnostics.log(notFound()).cls).toBe('drift')
  expect(diagnostics.isPaused('smartstore.orders')).toBe(true)

  diagnostics.log({ ...notFound('POST'), operation: 'confirm' })
  expect(diagnostics.isPaused('smartstore.confirm')).toBe(true)
})

test('a page in place of data pauses only if it lasts, until the same request is answered well', async () => {
  const maintenance = entry({
    level: 'error',
    code: 'CONTRACT_CHANGED',
    shape: 'non-json',
    http: { method: 'POST', path: '/list', status: 200 },
  })
  expect(diagnostics.log(maintenance).cls).toBe('upstream')
  diagnostics.touch('smartstore', 'orders', { method: 'POST', path: '/list' })
  for (let turn = 0; turn < 3; turn++) {
    expect(diagnostics.isPaused('smartstore.orders')).toBe(false)
    diagnostics.log(maintenance)
    await clock.advance(5 * MINUTE)
  }
  expect(diagnostics.isPaused('smartstore.orders')).toBe(true)
  diagnostics.touch('smartstore', 'orders', { method: 'GET', path: '/count' })
  expect(diagnostics.isPaused('smartstore.orders')).toBe(true)
  diagnostics.touch('smartstore', 'orders', { method: 'POST', path: '/list' })
  expect(diagnostics.isPaused('smartstore.orders')).toBe(false)

  // What has really changed needs a person, whatever else works.
  diagnostics.log(entry({ level: 'error', code: 'CONTRACT_CHANGED', shape: '{a:number}' }))
  diagnostics.touch('smartstore', 'orders')
  expect(diagnostics.isPaused('smartstore.orders')).toBe(true)
})

test.each<[Partial<DiagLogInput>, string]>([
  [{ code: 'CONFIRM_FAILED' }, 'business'],
  [{ code: 'CONFIRM_FAILED', cls: 'upstream' }, 'upstream'],
  [{ code: 'CONTRACT_CHANGED' }, 'drift'],
  [{ code: 'constructor' }, 'unknown'],
])("the class of a failure is the caller's, or its code's: %j", (fields, cls) => {
  expect(diagnostics.log(entry(fields)).cls).toBe(cls)
})

test('without a connection of our own nobody else is blamed', async () => {
  let online = false
  let resumedAt: number | undefined
  diagnostics.setConnectivity({ isOnline: () => online, lastResumeAt: () => resumedAt })
  const classes = () =>
    (['upstream', 'unknown', 'drift', 'auth'] as const).map((cls) => diagnostics.log(entry({ cls })).cls)
  expect(classes()).toEqual(['network', 'network', 'drift', 'auth'])
  online = true
  resumedAt = clock.now()
  await clock.advance(2 * MINUTE)
  expect(classes()).toEqual(['network', 'network', 'drift', 'auth'])
  await clock.advance(1)
  expect(classes()).toEqual(['upstream', 'unknown', 'drift', 'auth'])
})

test('a failure is reported with whether something else works', async () => {
  const witnessed: boolean[] = []
  diagnostics.onReport((failure) => witnessed.push(failure.witnessed))
  diagnostics.log(success())
  diagnostics.log(entry())
  diagnostics.log(entry({ operation: 'other' }))
  await clock.advance(10 * MINUTE)
  diagnostics.log(entry({ operation: 'other' }))
  await clock.advance(1)
  diagnostics.log(entry({ operation: 'other' }))
  expect(witnessed).toEqual([false, true, true, false])
})

test('failures are counted for a day, and the latest thousand entries can be shown', async () => {
  diagnostics.log(entry())
  await clock.advance(24 * 60 * MINUTE - 1)
  for (let turn = 0; turn < 1000; turn++) diagnostics.log(entry({ message: `${turn}`, operation: 'other' }))
  expect(diagnostics.snapshot()).toMatchObject({ health: [{ failures24h: 1 }, { failures24h: 1000 }] })
  expect(diagnostics.snapshot().entries.map(({ message }) => message)).toEqual(
    Array.from({ length: 1000 }, (_, turn) => `${turn}`),
  )
  await clock.advance(1)
  expect(diagnostics.snapshot().health[0]?.failures24h).toBe(0)
})

test('the log has a file for each UTC day and keeps fourteen', async () => {
  const old = ['diag-2024-05-06.jsonl', 'diag-2024-05-07.jsonl', 'diag-2024-05-06.jsonl.bak']
  for (const name of old) writeFileSync(join(directory, 'logs', name), '')
  diagnostics = open()
  clock.setTime(Date.parse('2024-05-20T23:59:59.999Z'))
  diagnostics.log(entry({ message: 'late' }))
  expect(readdirSync(join(directory, 'logs')).toSorted()).toEqual([
    'diag-2024-05-06.jsonl.bak',
    'diag-2024-05-07.jsonl',
    'diag-2024-05-20.jsonl',
  ])
  await clock.advance(1)
  diagnostics.log(entry({ message: 'early' }))
  expect(lines('2024-05-21').map(({ message }) => message)).toEqual(['early'])
  expect(readdirSync(join(directory, 'logs'))).not.toContain('diag-2024-05-07.jsonl')
})

test('after the clock was set back by a day the last that happened still counts', () => {
  diagnostics.log(success())
  diagnostics.log(entry({ operation: 'login' }))
  clock.setTime(start - 24 * 60 * MINUTE)
  diagnostics.log(entry())
  diagnostics.log(success({ operation: 'login' }))
  const [orders, login] = diagnostics.snapshot().health
  expect(orders!.lastFailureAt).toBeGreaterThan(orders!.lastSuccessAt!)
  expect(login!.lastSuccessAt).toBeGreaterThan(login!.lastFailureAt!)
  diagnostics.log(success())
  expect(lines('2024-05-19').map(({ code }) => code)).toEqual(['READ_FAILED', 'SUCCESS', 'SUCCESS'])
})

test('a clock that was set back by a day keeps no path alive that is gone', async () => {
  diagnostics.log(notFound())
  clock.setTime(start - 24 * 60 * MINUTE)
  diagnostics.log(notFound())
  await clock.advance(10 * MINUTE)
  expect(diagnostics.log(notFound()).cls).toBe('drift')
})

test('a line that the full disk has cut takes no later one with it', () => {
  const day = join(directory, 'logs/diag-2024-05-20.jsonl')
  vi.spyOn(console, 'error').mockReturnValue()
  mkdirSync(day)
  diagnostics.log(entry())
  rmSync(day, { recursive: true })
  writeFileSync(day, '{"ts":17')
  diagnostics.log(entry({ message: 'whole' }))
  expect(readFileSync(day, 'utf8').split('\n')[1]).toContain('whole')
})

test.each([
  '{"health":[{"area":1}],"failures":[],"sent":{"a":"b"},"centerAssets":null',
  '[]',
  '{"health":[null,{"area":"a"}],"failures":{"a":"b"}}',
])('a damaged state file is replaced, not fatal: %s', (content) => {
  writeFileSync(join(directory, 'diagnostics.json'), content)
  diagnostics = open()
  expect(diagnostics.snapshot().health).toEqual([])
  expect(saved()).toMatchObject({ version: '1.0.0', health: [], failures: {} })
})

test('neither the disk nor a listener can fail the caller', () => {
  const told = vi.spyOn(console, 'error').mockReturnValue()
  rmSync(join(directory, 'logs'), { recursive: true })
  // The root user can write to any folder, but not to a file in place of one.
  writeFileSync(join(directory, 'logs'), '')
  chmodSync(join(directory, 'logs'), 0o400)
  diagnostics = open()
  const heard: string[] = []
  diagnostics.subscribe(() => {
    throw new Error('faulty')
  })
  diagnostics.onReport(({ entry: { code } }) => {
    heard.push(code)
    throw new Error('faulty')
  })
  diagnostics.log(entry())
  expect(heard).toEqual(['READ_FAILED'])
  expect(diagnostics.snapshot().entries).toHaveLength(1)
  expect(told).toHaveBeenCalled()
})
