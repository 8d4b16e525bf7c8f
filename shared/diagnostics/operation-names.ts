import { clockTime } from '../base/time'
import { areaLabel, isMarket, manifests, operationLabel, stoppedBy } from './capabilities'
import type { HealthRow, PauseReason } from './log-record'

type Operation = Pick<HealthRow, 'area' | 'operation' | 'lastCode' | 'rest'>

const appOperationLabels = new Map([
  ['assets', '센터 화면 버전 확인'],
  ['self-check', '센터 화면 점검'],
  ['inbox', '알림 받기'],
  ['kakao', '카카오 알림'],
  ['stock-report', '품절 처리 결과 보고'],
  ['stock-tasks', '품절 작업 정리'],
  ['update', '앱 업데이트'],
  ['wake', '절전 해제 후 다시 연결'],
  ['login-item', '자동 실행 설정'],
  ['mcp', '로컬 MCP 서버'],
  ['agent', 'AI 도우미'],
  ['files', '파일 저장'],
  ['product-catalog', '상품 목록 점검'],
])

/** Returns the name of an operation for the screen. Some operations are already logged under a Korean name. */
export function diagnosticName({ area, operation }: Operation): string {
  const label = operationLabel(area, operation) ?? appOperationLabels.get(operation)
  return label ?? (/[가-힣]/.test(operation) ? operation : '기타 기능')
}

export const diagnosticGroup = ({ area }: Pick<HealthRow, 'area'>): string => areaLabel(area)

/** In the order in which the screen shows them. */
export const DIAGNOSTIC_GROUPS: readonly string[] = [...Object.keys(manifests), 'kovela', 'app'].map(
  areaLabel,
)

interface PauseCopy {
  /** The service that changed. */
  source: string
  reason: string
  banner: string
}

/** When paused work is tried again. */
export const nextTry = ({ rest }: Pick<HealthRow, 'rest'>): string =>
  `${rest?.until === undefined ? '다음 작업 때' : `${clockTime(rest.until)}쯤`} 저절로 다시 시도합니다.`

/** What stands still during the pause. */
function stoppedWork(row: Operation): string {
  const names = isMarket(row.area) ? stoppedBy(row.area, row.operation) : []
  if (names.length === 0) return `${diagnosticName(row)} 작업`
  return names.length > 3 ? `${names.slice(0, 3).join(', ')} 등의 작업` : `${names.join(', ')} 작업`
}

/** Prefers the stored reason, because later log entries overwrite the last code. */
export function diagnosticPauseCopy(row: Operation, reason?: PauseReason): PauseCopy {
  const source = areaLabel(row.area)
  if (reason === 'NO_DATA') {
    return {
      source,
      reason: `데이터 대신 안내 화면만 와서 멈추었습니다. ${nextTry(row)}`,
      banner: `${source} 점검 중인 것 같습니다 — ${stoppedWork(row)}을 ${nextTry(row)}`,
    }
  }
  const checked = (reason ?? row.lastCode) === 'SELF_CHECK_FAILED'
  const stopped = `${stoppedWork(row)}을 멈추었습니다. ${nextTry(row)}`
  return {
    source,
    reason: `${reasonOf(row.area, checked)} ${nextTry(row)}`,
    banner: bannerOf(row.area, source, checked, stopped),
  }
}

function reasonOf(area: string, checked: boolean): string {
  if (checked) return '센터 화면 점검에 실패해 멈추었습니다.'
  const changed = area === 'smartstore' ? '화면이나 응답 형식이' : '응답 형식이'
  return `${changed} 바뀐 것 같아 자동 처리를 멈추었습니다.`
}

function bannerOf(area: string, source: string, checked: boolean, stopped: string): string {
  if (area === 'smartstore') {
    return `${source} ${checked ? '화면 점검에 실패했습니다' : '화면이 바뀐 것 같습니다'} — ${stopped}`
  }
  if (area !== 'toss') return stopped
  return `${source} ${checked ? '점검에 실패했습니다' : '응답 형식이 바뀐 것 같습니다'} — ${stopped}`
}
