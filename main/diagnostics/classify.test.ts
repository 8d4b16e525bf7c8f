import { expect, test } from 'vitest'
import { ContractChangedError } from '../../shared/diagnostics/contract-shape'
import { classifyError, classifyFollowUp, classifyHttpStatus } from './classify'

const backendError = (fields: object) =>
  Object.assign(new Error('실패'), { name: 'KovelaApiError', ...fields })
const changed = new ContractChangedError({ operation: 'orders', shape: '', expected: '' })

test.each([
  [backendError({ status: 503 }), 'upstream'],
  [backendError({ status: 400 }), 'unknown'],
  [backendError({ status: 0, code: 'NETWORK' }), 'network'],
  [backendError({ status: 500, cls: 'business' }), 'business'],
  [backendError({ status: 401 }), 'auth'],
  [Object.assign(new Error('x'), { cls: 'nonsense', code: 'LOGGED_OUT' }), 'auth'],
  [changed, 'drift'],
  [new Error('net::ERR_CONNECTION_TIMED_OUT'), 'network'],
  [new Error('net::ERR_EMPTY_RESPONSE'), 'network'],
  [new Error('Nothing answered: ERR_FAILED'), 'network'],
  [new Error('Request timed out'), 'upstream'],
  [new Error('센터 응답 시간 초과'), 'upstream'],
  [new Error('로그인이 필요합니다'), 'auth'],
  [new Error('오너클랜 로그인 실패 — 502'), 'auth'],
  ['로그인이 필요합니다', 'unknown'],
  [undefined, 'unknown'],
])('%s is of class %s', (error, cls) => {
  expect(classifyError(error)).toBe(cls)
})

test('what follows from a recorded change is not a change again', () => {
  const recorded = { cls: 'drift', recordedDrift: true }
  expect([recorded, changed, { code: 'CONTRACT_CHANGED' }].map(classifyFollowUp)).toEqual([
    'business',
    'business',
    'business',
  ])
  expect(classifyError(recorded)).toBe('drift')
  expect(classifyFollowUp(new Error('fetch failed'))).toBe('network')
})

test.each([
  [undefined, 'unknown'],
  [200, 'unknown'],
  [403, 'auth'],
  [404, 'drift'],
  [418, 'business'],
  [429, 'upstream'],
  [502, 'upstream'],
])('status %s is of class %s', (status, cls) => {
  expect(classifyHttpStatus(status)).toBe(cls)
})
