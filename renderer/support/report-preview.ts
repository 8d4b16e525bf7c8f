/*
 * Turns a finished preview into elements to read before sending: a warning, a short summary, the
 * pictures and the full JSON text. The counts and sizes are taken from the preview as they are,
 * and only the area comes separately, for its label. Nothing is kept between calls.
 */
import {
  type ErrorReportArea,
  errorReportAreaLabels,
  type ErrorReportPreview,
  type ReportImagePreview,
} from '../../shared/notices/error-report'
import { element } from '../ui/elements'
import { figure } from '../ui/formats'
import { picture } from './report-form'

/**
 * Rounds to whole kilobytes of 1024 bytes: 1536 bytes is 1.5 and shows as 2, while anything under
 * 512 bytes shows as 0.
 */
const kilobytes = (bytes: number) => `${figure(Math.round(bytes / 1024))}KB`
const attached = (image?: ReportImagePreview) =>
  image ? `첨부함 (${kilobytes(image.bytes)})` : '첨부하지 않음'

/** Exactly what will be sent, for the seller to read before it is. */
export function reportPreview(
  preview: ErrorReportPreview,
  area: ErrorReportArea,
): [notice: HTMLElement, ...HTMLElement[]] {
  const { screenshot, reference, logEntries, healthRows, contractChecks } = preview
  const summary = element('ul')
  const lines = [
    `영역: ${errorReportAreaLabels[area]}`,
    `앱 v${preview.appVersion} · ${preview.platform}`,
    `진단 로그 ${logEntries}건 · 상태 ${healthRows}건 · 센터 화면 점검 ${contractChecks}건 · 환경 정보 · 화면 상태`,
    `스크린샷: ${attached(screenshot)}`,
    `참고 이미지: ${attached(reference)}`,
    `전송 크기 ${kilobytes(preview.bytes)}`,
  ]
  summary.append(...lines.map((line) => element('li', line)))
  const pictures = element('div', undefined, 'report-picture')
  if (screenshot) pictures.append(picture(screenshot, '첨부할 스크린샷'))
  if (reference) pictures.append(picture(reference, '첨부할 참고 이미지'))
  const text = element('pre', preview.json, 'report-text scroll')
  // Makes the long text reachable by keyboard, so that it can be scrolled without a mouse.
  text.tabIndex = 0
  text.role = 'region'
  text.ariaLabel = '전송 내용 전체'
  return [element('p', '아래는 실제 전송 내용입니다.', 'alert warning'), summary, pictures, text]
}
