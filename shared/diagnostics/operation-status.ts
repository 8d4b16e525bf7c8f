import { DAY } from '../base/time'
import type { HealthRow } from './log-record'
import { nextTry } from './operation-names'
import { relativeTime } from './relative-time'
import type { StoreProblems } from './store-diagnostics'

export interface DiagnosticStatus {
  label: string
  tone: 'ok' | 'error' | 'idle' | 'paused'
  description: string
  needsAttention: boolean
}

/** For operations that log only warnings, never successes. */
const codeDescriptions = new Map([
  ['INSPECTION_FAILED', '토스 검수 결과를 일부 확인하거나 보정하지 못했습니다. 다음 주기에 다시 확인합니다.'],
  [
    'REGISTRATION_RECOVERY_FAILED',
    '토스 등록 확인 대기 상품을 다시 조회하지 못했습니다. 다음 주기에 다시 시도합니다.',
  ],
  ['AUTO_ROTATE_FAILED', '상품 정기 교체를 실행하지 못했습니다. 다음 주기에 다시 시도합니다.'],
  [
    'TOSS_APPEAR_LOOKUP_FAILED',
    '토스 등록 직후 목록 확인을 한 번 하지 못했습니다. 확인 대기로 두고 다음에 다시 확인합니다.',
  ],
  ['LOCK_TIMEOUT', '다른 작업이 끝나지 않아 이번 차례를 건너뛰었습니다.'],
  ['TIMEOUT', '응답이 늦어 실패했습니다. 다음 주기에 다시 시도합니다.'],
  ['LOGGED_OUT', '로그인이 필요합니다.'],
  ...['AUTO_ORDER_FAILED', 'AUTO_ORDER_CONFIRM_FAILED', 'AUTO_CANCEL_FAILED', 'AUTO_INVOICE_FAILED'].map(
    (code) => [code, '처리하지 못한 주문이 있습니다. 주문관리에서 확인하세요.'] as const,
  ),
  ['FILE_UNREADABLE', '앱의 파일을 열지 못했습니다. 폴더 권한을 확인하세요.'],
  ['FILE_DAMAGED', '앱의 파일이 손상되어 그 내용 없이 계속합니다.'],
  ['FILE_NOT_WRITTEN', '앱의 파일을 저장하지 못했습니다. 디스크 공간과 폴더 권한을 확인하세요.'],
])

/** These codes mean that only some items failed, not the whole operation. */
const PARTIAL_CODES = new Set(['INSPECTION_FAILED', 'TOSS_APPEAR_LOOKUP_FAILED'])

/** An automation has left an order to the seller, who hears of it by a notice. Automations log no successes. */
const ORDER_LEFT = /^AUTO_(?:ORDER|CANCEL)_(?!.*FAILED)/

/** With `stores`, an operation that fails for some stores does not count as "정상". */
export function deriveDiagnosticStatus(
  row: HealthRow,
  now: number,
  stores?: StoreProblems,
): DiagnosticStatus {
  const { area, operation, failures24h, lastFailureAt = 0, lastSuccessAt = 0, lastCode = '' } = row
  const quiet = { needsAttention: false, tone: 'idle' } as const
  const described = codeDescriptions.get(lastCode)
  const trouble = (label: string, otherwise: string): DiagnosticStatus => ({
    label: PARTIAL_CODES.has(lastCode) ? '일부 문제' : label,
    tone: 'error',
    description: described ?? otherwise,
    needsAttention: true,
  })

  if (row.paused) {
    const description = `자동 처리가 멈추었습니다. ${nextTry(row)}`
    return { label: '멈춤', tone: 'paused', description, needsAttention: true }
  }
  if (failures24h > 0 && ORDER_LEFT.test(lastCode)) {
    const description = '직접 확인할 주문이 있었습니다. 주문관리에서 확인하세요.'
    return { label: '일부 확인', tone: 'idle', description, needsAttention: false }
  }
  if (lastSuccessAt === 0) {
    if (area === 'kovela' && operation === 'inbox') {
      const description = '알림 서버가 준비되면 자동으로 연결됩니다.'
      return { ...quiet, label: '서버 준비 전', description }
    }
    // Some operations log only warnings. Without this their last one would be shown as an error for ever.
    if (failures24h === 0 && lastFailureAt > 0 && now - lastFailureAt > DAY) {
      const description = `최근 24시간 문제 없음 · 마지막 문제 ${relativeTime(lastFailureAt, now)}`
      return { ...quiet, label: '최근 문제 없음', description }
    }
    if (lastFailureAt > 0 || failures24h > 0) {
      return trouble(described ? '오류 중' : '연결 안 됨', '연결하지 못했습니다. 자동으로 다시 시도합니다.')
    }
    return { ...quiet, label: '아직 실행 안 함', description: '처음 실행하면 상태를 확인할 수 있습니다.' }
  }
  if (lastFailureAt > lastSuccessAt) {
    return trouble('오류 중', '최근 요청이 실패했습니다. 자동으로 다시 시도합니다.')
  }
  if (storeProblemsOf(row, stores) > 0) {
    const description = '일부 스토어 문제 · ‘스토어별’에서 확인'
    return { label: '일부 문제', tone: 'error', description, needsAttention: false }
  }
  const recovered = failures24h > 0 && lastSuccessAt > lastFailureAt
  const description = recovered
    ? `오늘 일시 오류 ${failures24h}회 후 복구`
    : `마지막 성공 ${relativeTime(lastSuccessAt, now)}`
  return { label: '정상', tone: 'ok', description, needsAttention: false }
}

function storeProblemsOf({ area, operation }: HealthRow, stores?: StoreProblems): number {
  if (stores === undefined) return 0
  switch (`${area}.${operation}`) {
    case 'smartstore.login':
      return stores.centerLogin
    case 'smartstore.order-collect':
      return stores.centerCollect
    case 'smartstore.inquiries':
      return stores.centerInquiries
    case 'ownerclan.orders':
    case 'ownerclan.api':
      return stores.ownerclan
    default:
      return 0
  }
}

/** Hides operations that have only ever failed, and not within the last week: their feature is gone or not in use. */
export const visibleDiagnosticRows = (rows: readonly HealthRow[], now: number): HealthRow[] =>
  rows.filter(
    ({ paused, lastSuccessAt, lastFailureAt }) =>
      paused || lastSuccessAt !== undefined || lastFailureAt === undefined || lastFailureAt >= now - 7 * DAY,
  )
