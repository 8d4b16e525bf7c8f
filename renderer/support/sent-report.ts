/*
 * Draws one report with its conversation, and a reply box while the report is open. The data comes
 * from the caller, and the presses go back through `back` and `send`. The draft is the exception:
 * the reply box writes it straight into the `reply` object it was given, so the caller has to pass
 * that same object again at the next drawing.
 */
import {
  ERROR_REPORT_MESSAGE_MAX,
  errorReportAreaLabels,
  type ErrorReportRecord,
  isClosedErrorReport,
} from '../../shared/notices/error-report'
import { button, element } from '../ui/elements'
import { tag } from '../ui/repaint'
import { alertLine, fixedIn, reportTime, statusChip } from './sent-report-list'

interface ReportParts {
  record?: ErrorReportRecord
  problem: string
  reply: Reply
  back: () => void
  send: () => unknown
}

interface Reply {
  /** Kept here, because the page is drawn anew while the seller writes. */
  text: string
  /**
   * What went wrong with the last sending, shown under the box. It is apart from the `problem` of
   * the report, which stands at the top.
   */
  problem: string
  sending: boolean
}

/** One report: what the seller wrote, and the conversation about it. */
export function sentReport({ record, problem, reply, back, send }: ReportParts): HTMLElement[] {
  const toList = tag(button('← 신고 내역', back), 'back')
  toList.className = 'quiet'
  const made: HTMLElement[] = [toList]
  if (problem) made.push(alertLine(problem))
  // Without a record there is either a problem, already shown above, or an answer still to come.
  // The problem alone is enough, so the loading text is left out beside it.
  if (record === undefined) {
    if (!problem) made.push(element('p', '불러오는 중…', 'muted'))
    return made
  }
  const head = element('div', undefined, 'button-row')
  const fixed = fixedIn(record)
  head.append(
    element('h2', `${errorReportAreaLabels[record.area]} 오류 신고`),
    statusChip(record.status),
    element('span', reportTime(record.createdAt), 'muted'),
    ...(fixed ? [element('span', fixed, 'muted')] : []),
  )
  made.push(head, element('h3', '신고 내용'), element('p', record.description, 'written'))
  if (record.assistantAnalysis) {
    made.push(
      element('h3', 'AI 1차 분석 (확인 전 추정)'),
      element('p', record.assistantAnalysis, 'written analysis'),
    )
  }
  made.push(element('h3', '대화'), ...conversation(record))
  // A closed report gets a note in place of the reply box, so nothing can be written to it from
  // here.
  if (isClosedErrorReport(record.status)) {
    made.push(element('p', '종료된 신고입니다. 같은 문제가 계속되면 새로 신고해 주세요.', 'muted'))
  } else made.push(replyBox(record, reply, send))
  return made
}

function conversation({ messages }: ErrorReportRecord) {
  // An empty conversation still gives one element, so the heading above it never stands alone.
  if (messages.length === 0) return [element('p', '아직 관리자 답변이 없습니다.', 'muted')]
  return messages.map(({ author, createdAt, body }) => {
    const message = element('div', undefined, author === 'admin' ? 'message of-maker' : 'message')
    const who = author === 'admin' ? '관리자' : '나'
    message.append(
      element('p', `${who} · ${reportTime(createdAt)}`, 'muted small-text'),
      element('p', body, 'written'),
    )
    return message
  })
}

/**
 * Changes `reply` while the seller types but draws nothing anew, which leaves the cursor where it
 * is.
 */
function replyBox({ status }: ErrorReportRecord, reply: Reply, send: () => unknown) {
  const text = tag(element('textarea'), 'reply')
  text.ariaLabel = '관리자에게 보낼 메시지'
  text.rows = 4
  text.maxLength = ERROR_REPORT_MESSAGE_MAX
  text.placeholder =
    status === 'need-info' ? '요청받은 정보를 적어 주세요.' : '추가로 알릴 내용을 적어 주세요.'
  text.value = reply.text
  const submit = tag(button('보내기', send), 'send')
  submit.className = 'filled'
  // Looks at the stored draft and not at the textarea, so `reply.text` must be set before it is
  // called. A draft of spaces counts as empty.
  const judge = () => (submit.disabled = reply.sending || reply.text.trim() === '')
  text.addEventListener('input', () => {
    reply.text = text.value
    judge()
  })
  judge()
  const box = element('div', undefined, 'reply-box')
  box.append(text, submit, alertLine(reply.problem))
  return box
}
