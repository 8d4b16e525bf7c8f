import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Capability } from '../../../shared/diagnostics/capability'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import { MINUTE } from '../../../shared/base/time'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import { AnswerGuard } from './answer-guard'
import type { Verdict } from './center-answer'

let now: number
let log: DiagLogInput[]
let mode: Capability['mode']
let verdict: Verdict
let guard: AnswerGuard

beforeEach(() => {
  now = 0
  log = recordedLog()
  mode = 'observe'
  verdict = { kind: 'failure', cls: 'drift', reason: '기대 구조와 다름', expected: 'a:number' }
  guard = new AnswerGuard({
    clock: { now: () => now },
    market: 'st11',
    judge: () => verdict,
    hint: (text) => text.slice(0, 5),
    match: (_market, { path }) =>
      path.startsWith('/known')
        ? {
            capability: { name: 'orders', label: '주문 조회', mode, endpoints: [], code: [] },
            endpoint: { path: '/known' },
          }
        : undefined,
  })
})
afterEach(() => configureDiagnostics())

const answer = { status: 200, data: {} }
const ask = (path: string, more = answer) => guard.check({ method: 'GET', host: 'apis', path }, more, 's')

test('a change is logged every five minutes, and counts as logged in between', () => {
  expect(ask('/known/123?page=1')).toMatchObject({ recorded: true })
  now = 5 * MINUTE - 1
  expect(ask('/known/456')).toMatchObject({ recorded: true })
  expect(log).toMatchObject([
    {
      operation: 'orders',
      code: 'CONTRACT_CHANGED',
      message: '11번가 응답 구조 변경: 기대 구조와 다름',
      http: { method: 'GET', path: '/known/{id}', status: 200 },
    },
  ])
  // Another status is another change.
  ask('/known/123', { ...answer, status: 404 })
  expect(log).toHaveLength(2)
  now = 5 * MINUTE
  ask('/known/123')
  expect(log).toHaveLength(3)
})

test('a page that came instead of data leaves a clue', () => {
  guard.check(
    { method: 'GET', host: 'apis', path: '/known' },
    { status: 200, data: '점검 중입니다', parsed: false },
  )
  expect(log[0]?.message).toBe('11번가 응답 구조 변경: 기대 구조와 다름 · 본문: "점검 중입"')
})

test('a change that must stop the work does so each time', () => {
  mode = 'enforce'
  for (const _ of [1, 2]) expect(() => ask('/known')).toThrow('11번가 응답 구조가 바뀌었습니다.')
  expect(log).toHaveLength(2)
})

test('an unknown path is logged once, refusals never', () => {
  expect(ask('/other/1/v2')).toEqual(verdict)
  ask('/other/2/v2')
  expect(log.map(({ message }) => message)).toEqual([
    '매니페스트에 없는 11번가 경로: GET apis /other/{id}/v2',
  ])
  verdict = { kind: 'failure', cls: 'auth', reason: '' }
  expect(ask('/known')).toEqual(verdict)
  expect(log).toHaveLength(1)
})
