import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DAY, MINUTE } from '../../shared/base/time'
import type { DiagLogInput } from '../../shared/diagnostics/log-record'
import { fakeClock } from '../base/fake-clock'
import { bytesOf, type DiagnosticReport } from './incident-report'
import { Diagnostics } from './logger'
import { DiagnosticReporter } from './reporter'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'reporter-'))
  for (const method of ['info', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

function open(clock = fakeClock()) {
  const diagnostics = new Diagnostics({ directory: folder, version: '1.0.0', clock })
  const reports: DiagnosticReport[] = []
  const answers: { status: number }[] = []
  const reporter = new DiagnosticReporter({
    clock,
    diagnostics,
    async send(report) {
      const failure = answers.shift()
      if (failure) throw failure
      reports.push(report)
    },
    enabled: () => true,
  })
  /** Another operation works, so that failures are not the connection's fault. */
  const fail = (more: Partial<DiagLogInput> = {}) => {
    diagnostics.touch('kovela', 'stores')
    diagnostics.log({
      level: 'warn',
      area: 'smartstore',
      operation: 'orders',
      code: 'HTTP_FAILED',
      message: '010-1234-5678',
      cls: 'unknown',
      ...more,
    })
  }
  return { clock, diagnostics, reporter, reports, answers, fail }
}
const codes = (reports: readonly DiagnosticReport[]) => reports.map(({ entries }) => entries[0]?.code)

test.each([
  ['a changed center at once', 'drift', [0], 1],
  ['a lasting failure of unknown cause after 10 minutes', 'unknown', [0, 4, 10], 1],
  ['not when it was short', 'unknown', [0, 4, 9], 0],
  ['a failing service after an hour', 'upstream', [0, 12, 24, 36, 48, 60], 1],
  ['not what concerns the login', 'auth', [0, 4, 10, 70], 0],
] as const)('reports %s', async (_, cls, minutes, expected) => {
  const { clock, reports, fail } = open()
  for (const [index, minute] of minutes.entries()) {
    await clock.advance((minute - (minutes[index - 1] ?? 0)) * MINUTE)
    fail({ cls })
  }
  await clock.advance(0)
  expect(reports).toHaveLength(expected)
  expect(JSON.stringify(reports)).not.toContain('1234')
})

test('a cause is reported once a day, also after a restart, and waits while the backend is away', async () => {
  const { clock, reports, answers, reporter, fail } = open()
  answers.push({ status: 503 })
  fail({ cls: 'drift', code: 'A' })
  fail({ cls: 'drift', code: 'A' })
  await clock.advance(0)
  expect(reports).toEqual([])
  reporter.stop()
  const later = open(clock)
  later.answers.push({ status: 413 })
  later.fail({ cls: 'drift', code: 'B' })
  await clock.advance(0)
  later.fail({ cls: 'drift', code: 'A' })
  later.fail({ cls: 'drift', code: 'B' })
  await clock.advance(0)
  // The backend has refused the first for good.
  expect(codes(later.reports)).toEqual(['B'])
  await clock.advance(DAY)
  later.fail({ cls: 'drift', code: 'A' })
  await clock.advance(0)
  expect(codes(later.reports)).toEqual(['B', 'A'])
})

test('the seller’s report keeps rare logins, and stays small enough', () => {
  const { clock, diagnostics, reporter } = open()
  const log = (operation: string, message: string) =>
    diagnostics.log({ level: 'info', area: 'app', operation, code: 'X', message })
  log('login', 'first')
  for (let turn = 0; turn < 900; turn++) log('noise', `${turn} ${'가'.repeat(400)}`)
  const { entries } = reporter.preview('느려요')
  expect(entries[0]?.message).toBe('first')
  expect(entries.at(-1)?.message).toContain('899 ')
  expect(bytesOf(reporter.preview())).toBeLessThan(300 * 1024)
  expect(clock.pending()).toBeGreaterThan(0)
})
