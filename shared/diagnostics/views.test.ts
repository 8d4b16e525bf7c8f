import { expect, test } from 'vitest'
import { migrateAppSettings } from '../account/app-settings'
import type { StoreListRow } from '../stores/store-record'
import type { OrdersSnapshot, StoreCollection } from '../orders/snapshot'
import { automationStatus } from './automation-status'
import type { HealthRow } from './log-record'
import { DIAGNOSTIC_GROUPS, diagnosticName, diagnosticPauseCopy } from './operation-names'
import { deriveDiagnosticStatus, visibleDiagnosticRows } from './operation-status'
import { relativeTime } from './relative-time'
import { deriveStoreDiagnostics } from './store-diagnostics'

const HOUR = 3_600_000
const now = Date.UTC(2027, 0, 1)
const row = (fields: Partial<HealthRow>): HealthRow => ({
  area: 'toss',
  operation: 'inspection',
  failures24h: 0,
  ...fields,
})
const ago = (hours: number) => now - hours * HOUR

test('past times are told in whole units, future ones as now', () => {
  const seconds = [-60, 59, 61 * 60, 1440 * 60]
  expect(seconds.map((past) => relativeTime(now - past * 1000, now))).toEqual([
    '방금 전',
    '방금 전',
    '1시간 전',
    '1일 전',
  ])
})

test.each<[string, Partial<HealthRow>, string, boolean]>([
  ['a pause comes first', { paused: true, lastSuccessAt: ago(1) }, '멈춤', true],
  [
    'the notice server may not stand yet',
    { area: 'kovela', operation: 'inbox', lastFailureAt: ago(1) },
    '서버 준비 전',
    false,
  ],
  [
    'an old warning is no error for ever',
    { lastFailureAt: ago(25), lastCode: 'TIMEOUT' },
    '최근 문제 없음',
    false,
  ],
  [
    'never reached',
    { lastFailureAt: ago(1), failures24h: 1, lastCode: 'NETWORK_FAILED' },
    '연결 안 됨',
    true,
  ],
  [
    'a failure that we can explain',
    { lastFailureAt: ago(1), failures24h: 1, lastCode: 'TIMEOUT' },
    '오류 중',
    true,
  ],
  [
    'some items only',
    { lastSuccessAt: ago(2), lastFailureAt: ago(1), lastCode: 'INSPECTION_FAILED' },
    '일부 문제',
    true,
  ],
  [
    'an order was left to the seller',
    { operation: 'auto-order', lastFailureAt: ago(6), failures24h: 1, lastCode: 'AUTO_ORDER_HELD' },
    '일부 확인',
    false,
  ],
  [
    'an automation failed',
    { operation: 'auto-order', lastFailureAt: ago(6), failures24h: 1, lastCode: 'AUTO_ORDER_FAILED' },
    '오류 중',
    true,
  ],
  ['never ran', {}, '아직 실행 안 함', false],
  ['recovered', { lastSuccessAt: ago(1), lastFailureAt: ago(2), failures24h: 3 }, '정상', false],
  ['some stores', { area: 'smartstore', operation: 'login', lastSuccessAt: ago(1) }, '일부 문제', false],
])('the status of an operation: %s', (_, fields, label, needsAttention) => {
  const problems = { centerLogin: 1, centerCollect: 0, centerInquiries: 0, ownerclan: 0 }
  expect(deriveDiagnosticStatus(row(fields), now, problems)).toMatchObject({ label, needsAttention })
})

test('what only ever failed is hidden after a week, unless it is paused', () => {
  const old = { lastFailureAt: ago(8 * 24) }
  const rows = [row(old), row({ ...old, paused: true }), row({ ...old, lastSuccessAt: ago(999) }), row({})]
  expect(visibleDiagnosticRows(rows, now)).toEqual(rows.slice(1))
})

test('operations have names that people know', () => {
  const names = [
    row({}),
    row({ area: 'app', operation: 'wake' }),
    row({ area: 'app', operation: '주문 정리' }),
    row({ area: 'app', operation: 'constructor' }),
  ]
  expect(names.map(diagnosticName)).toEqual([
    '토스 검수 추적',
    '절전 해제 후 다시 연결',
    '주문 정리',
    '기타 기능',
  ])
  expect(DIAGNOSTIC_GROUPS).toEqual([
    '스마트스토어센터',
    '토스쇼핑',
    '오너클랜',
    '11번가',
    '코벨라 서버',
    '앱',
  ])
})

test('the stored reason of a pause outlives later failures', () => {
  const paused = row({ area: 'smartstore', operation: 'auto-order', lastCode: 'TIMEOUT', paused: true })
  expect(diagnosticPauseCopy(paused, 'SELF_CHECK_FAILED').banner).toContain(
    '스마트스토어센터 화면 점검에 실패했습니다 — 자동 발주 작업을 멈추었습니다',
  )
  expect(diagnosticPauseCopy(paused).reason).toContain('화면이나 응답 형식이 바뀐 것 같아')
})

const store = (storeId: string, fields: Partial<StoreListRow> = {}): StoreListRow => ({
  storeId,
  title: `${storeId} 가게`,
  marketplaceType: 'naver',
  managedBy: 'app',
  ...fields,
})

test('every trouble of a store is named, with the buttons that help', () => {
  const collected = (storeId: string, fields: Partial<StoreCollection>): StoreCollection => ({
    storeId,
    title: storeId,
    state: 'ok',
    ...fields,
  })
  const orders: OrdersSnapshot = {
    running: false,
    lookbackDays: 30,
    orders: [],
    manualOnly: false,
    stores: [
      collected('a', { state: 'logged-out', ownerclan: { state: 'error' } }),
      collected('t', { state: 'logged-out' }),
      collected('b', { collectedAt: ago(2) }),
      collected('e', {}),
    ],
  }
  const stores = [
    store('a'),
    store('b'),
    store('c'),
    store('t', { marketplaceType: 'toss' }),
    store('u', { marketplaceType: 'toss' }),
    store('e', { marketplaceType: 'st11' }),
  ]
  const { rows, problems, problemCount } = deriveStoreDiagnostics(stores, orders, undefined, now)
  expect(
    rows.map(({ storeId, label, actions, description }) => [storeId, label, actions, description]),
  ).toEqual([
    [
      'a',
      '로그인 필요',
      ['login', 'settings'],
      '스마트스토어 로그인이 필요합니다. · 오너클랜: 연결하지 못했습니다.',
    ],
    ['b', '정상', [], '주문 정상 · 문의 아직 확인 전 · 마지막 수집 2시간 전'],
    ['c', '확인 전', [], '아직 수집 상태를 확인하지 않았습니다.'],
    ['t', '로그인 필요', ['login'], '토스쇼핑 파트너스 로그인이 필요합니다.'],
    ['e', '정상', [], '주문 정상'],
  ])
  expect(problems).toMatchObject({ centerLogin: 2, ownerclan: 1 })
  expect(problemCount).toBe(2)
})

test('automations count the stores that the application runs', () => {
  const settings = { ...migrateAppSettings(), autoInvoiceStores: { b: false } }
  settings.autoOrderStores = { a: { enabled: true, minMarginRate: 10, enabledAt: 0 } }
  const stores = [store('a'), store('b'), store('web', { managedBy: undefined })]
  expect(automationStatus(stores, settings)).toMatchObject({
    autoOrder: { state: 'partial', on: ['a 가게'], off: ['b 가게'] },
    autoInvoice: { state: 'partial' },
    autoCancel: { state: 'on' },
    autoFill: { state: 'off' },
  })
  expect(automationStatus([store('web', { managedBy: 'web' })], settings).autoCancel.state).toBe('none')
})
