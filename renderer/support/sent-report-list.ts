/*
 * Draws the list of sent reports from the values it is given and keeps no state, so each change
 * means a new call. `sentReportList` puts a head with the refresh button first, then a problem or
 * an empty note, the rows, and a button for more. The time, status, version and alert helpers are
 * shared with the view of a single report, which keeps both views alike.
 */
import {
  errorReportAreaLabels,
  type ErrorReportItem,
  type ErrorReportStatus,
  errorReportStatusLabels,
} from '../../shared/notices/error-report'
import { button, element } from '../ui/elements'
import { tag } from '../ui/repaint'

/**
 * `isNew` is asked of the caller, because what has been read is not part of a report.
 */
interface ListParts {
  reports: readonly ErrorReportItem[]
  isNew: (report: ErrorReportItem) => boolean
  loading: boolean
  problem: string
  refresh: () => void
  open: (reportId: string) => void
  /** Missing when everything is listed. */
  more?: () => unknown
}

export function sentReportList(parts: ListParts): HTMLElement[] {
  const { reports, isNew, loading, problem, refresh, open, more } = parts
  const head = element('div', undefined, 'page-head')
  const again = tag(button('새로고침', refresh), 'refresh')
  again.disabled = loading
  head.append(element('p', '보낸 오류 신고의 진행상황과 관리자 답변을 볼 수 있습니다.', 'muted'), again)
  const made: HTMLElement[] = [head]
  // A problem takes the place of the empty note, but reports that were read earlier are still
  // listed below it.
  if (problem) made.push(alertLine(problem))
  else if (reports.length === 0) {
    const text = loading
      ? '불러오는 중…'
      : '보낸 오류 신고가 없습니다. 상단의 오류 신고 버튼으로 보낼 수 있습니다.'
    made.push(element('p', text, 'muted'))
  }
  made.push(...reports.map((report) => drawReport(report, isNew(report), () => open(report.reportId))))
  if (more) {
    const next = tag(button('더 보기', more), 'more')
    next.disabled = loading
    made.push(next)
  }
  return made
}

function drawReport(report: ErrorReportItem, isNew: boolean, open: () => void) {
  const row = tag(button('', open), `report:${report.reportId}`)
  row.className = 'report-row'
  const line = element('span', undefined, 'button-row')
  line.append(
    statusChip(report.status),
    element('strong', errorReportAreaLabels[report.area]),
    element('span', reportTime(report.createdAt), 'muted'),
  )
  if (isNew) line.append(chip('새 답변', 'error'))
  const fixed = fixedIn(report)
  if (fixed) line.append(element('span', fixed, 'muted'))
  row.append(line, element('span', report.excerpt, 'cut'))
  return row
}

export const reportTime = (time: number): string => new Date(time).toLocaleString('ko-KR')

/**
 * Empty unless the report is deployed and a version is known, so callers can test the result
 * directly. Deployed with version 1.2.0 gives the text with v1.2.0.
 */
export const fixedIn = ({ status, fixedVersion }: ErrorReportItem): string =>
  status === 'deployed' && fixedVersion ? `v${fixedVersion}에서 수정됨` : ''

export function alertLine(text: string): HTMLElement {
  const made = element('p', text, 'error')
  made.role = 'alert'
  return made
}

/**
 * Typed as a full record, so a new status does not compile until it has a tone here.
 */
const tones: Record<ErrorReportStatus, string> = {
  received: '',
  reviewing: 'warning',
  fixing: 'warning',
  'need-info': 'error',
  answered: 'success',
  deployed: 'success',
}

export const statusChip = (status: ErrorReportStatus): HTMLElement =>
  chip(errorReportStatusLabels[status], tones[status])

function chip(text: string, tone: string) {
  const made = element('span', text, 'chip')
  made.dataset.tone = tone
  return made
}
