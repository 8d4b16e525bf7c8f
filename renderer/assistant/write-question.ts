import type { AgentConfirmRequest } from '../../shared/agent/agent-record'
import { modal } from '../ui/dialogs/work-dialog'
import { element } from '../ui/elements'
import { SETTLE_MS } from '../ui/settle'

/** Asks the seller before an agent changes or sends something. */
export function askToWrite(request: AgentConfirmRequest) {
  const { requestId, tool, title, lines, warning, detail } = request
  const isReport = tool === 'submit_error_report'
  // It opens by itself: the Enter that ends the seller's next question must not press anything.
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
  const submit = view.submit(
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
  return {
    /** Says no. */
    close: view.close,
    /** Nobody waits for the answer any more. A yes must not look as if it had done something. */
    expire() {
      submit.remove()
      const told = element('p', undefined, 'alert warning')
      told.role = 'alert'
      view.body.append(told)
      told.textContent =
        '5분이 지났거나 도우미가 멈춰서 실행하지 않았습니다. 필요하면 도우미에게 다시 요청하세요.'
      told.scrollIntoView({ block: 'nearest' })
      view.finish()
    },
  }
}

function wholeText(text: string) {
  const made = element('details')
  const content = element('pre', text, 'text-preview code scroll')
  content.tabIndex = 0
  content.role = 'region'
  content.ariaLabel = '전송 내용 전체'
  made.append(element('summary', '실제 전송 내용 전체 보기'), content)
  return made
}
