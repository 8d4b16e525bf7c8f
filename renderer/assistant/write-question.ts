import type { AgentConfirmRequest } from '../../shared/agent/agent-record'
import { modal } from '../ui/dialogs/work-dialog'
import { element } from '../ui/elements'

/** The dialog opens by itself: the Enter that ends the seller's next question must not press anything. */
const SETTLE_MS = 700

/** Asks the seller before an agent changes or sends something. Returns what withdraws the question with a no. */
export function askToWrite(request: AgentConfirmRequest): () => void {
  const { requestId, tool, title, lines, warning, detail } = request
  const isReport = tool === 'submit_error_report'
  const view = modal(title, { persistent: true, settleMs: SETTLE_MS })
  const list = element('ul', undefined, 'bullets')
  list.append(...lines.map((line) => element('li', line)))
  view.body.append(
    element(
      'p',
      isReport
        ? '코벨라 도우미가 아래 내용으로 코벨라에 오류 신고를 보내려고 합니다.'
        : '코벨라 도우미가 아래 변경을 실행하려고 합니다.',
    ),
    list,
    ...(warning ? [element('p', warning, 'alert warning')] : []),
    ...(detail ? [wholeText(detail)] : []),
  )

  let approved = false
  view.submit(
    isReport ? '보내기' : '실행',
    () => {
      approved = true
      view.close()
    },
    true,
  )
  view.dialog.addEventListener(
    'close',
    () => void kovela.agent.confirmReply(requestId, approved).catch(() => {}),
    { once: true },
  )
  return view.close
}

function wholeText(text: string) {
  const kilobytes = Math.max(1, Math.ceil(new TextEncoder().encode(text).length / 1024))
  const made = element('details')
  const content = element('pre', text, 'text-preview code scroll')
  content.tabIndex = 0
  content.role = 'region'
  content.ariaLabel = '전송 내용 전체'
  made.append(element('summary', `실제 전송 내용 전체 보기 (${kilobytes}KB)`), content)
  return made
}
