import { expect, test } from 'vitest'
import type { FailureClass } from '../../../shared/base/failure-class'
import { FAILURE_CODES } from '../../../shared/diagnostics/failure-codes'
import { capabilityImpact, CODE_GUIDES, findTopics, guideFor } from './troubleshooting'

test('every code that always has the same cause has a guide', () => {
  expect([...FAILURE_CODES.keys()].filter((code) => !CODE_GUIDES.has(code))).toEqual([])
})

test.each<[code: string, cls: FailureClass | undefined, title: string, who: string, basis: string]>([
  ['CONTRACT_CHANGED', undefined, '형식 변경 감지 — 자동 처리 멈춤', 'kovela', 'code'],
  // The seller must not change an account that is right.
  ['OC_ACCESS_DENIED', 'auth', '오너클랜 상품 조회 권한 없음', 'wait', 'code'],
  ['NETWORK_FAILED', 'network', '이 컴퓨터의 연결 문제', 'wait', 'code'],
  ['NEVER_HEARD_OF', 'network', '이 컴퓨터의 연결 문제', 'wait', 'class'],
  ['NEVER_HEARD_OF', undefined, '원인을 알 수 없는 앱 오류', 'kovela', 'class'],
  ['constructor', undefined, '원인을 알 수 없는 앱 오류', 'kovela', 'class'],
])('the guide for %s of class %s', (code, cls, title, who, basis) => {
  expect(guideFor({ code, cls })).toMatchObject({ title, who, basis })
})

test.each([
  [' paused ', ['paused']],
  ['center-login', ['center-login']],
  ['PAUSED', []],
  [' \n\u3000', []],
  ['연결', ['network', 'ownerclan-account', 'ai-helper']],
  ['로그인이 자꾸 풀려', ['center-login']],
  ['자동 발주', ['auto-order']],
  ['자동발주가 안 돼요', ['auto-order']],
  ['멈춤이 떴어', ['paused']],
  ['발', ['auto-order', 'invoice']],
  ['email', ['ai-helper']],
])('the question "%s" leads to %j', (question, topics) => {
  expect(findTopics(question).map(({ id }) => id)).toEqual(topics)
})

test.each([
  ['ownerclan', 'api', { source: '오너클랜', automations: ['자동 발주', '상품 등록'] }],
  ['ownerclan', 'login', { source: '오너클랜', automations: [] }],
  ['kovela', 'api', { source: '코벨라 서버', automations: [] }],
  ['app-settings', 'api', { source: '앱', automations: [] }],
])('what %s.%s stops while it is paused', (area, operation, impact) => {
  expect(capabilityImpact(area, operation)).toEqual(impact)
})
