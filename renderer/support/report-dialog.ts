import type { ErrorReportBegun, ErrorReportPreview } from '../../shared/notices/error-report'
import type { Home, HomePart } from '../frame/home-parts'
import { ask } from '../ui/bridge'
import { isDialogOpen } from '../ui/dialogs/dialogs'
import { toast } from '../ui/dialogs/toast'
import { modal } from '../ui/dialogs/work-dialog'
import { button, element } from '../ui/elements'
import { REPORT_SENT } from '../ui/hooks'
import { icon } from '../ui/icons'
import { reportForm } from './report-form'
import { reportPreview } from './report-preview'
import { collectScreen } from './screen-state'

/** The button in the top bar. */
export function reportButton(home: Home): HomePart {
  const made = button('', () => openErrorReport(home))
  made.className = 'quiet'
  made.title = '지금 화면의 문제를 신고합니다'
  made.append(icon('flag'), '오류 신고')
  home.bar.add(made)
  return {}
}

let opening = false

/** Catches the screen as it is now, and lets the seller tell the maker what is wrong with it. */
export async function openErrorReport(home: Home): Promise<void> {
  if (opening || isDialogOpen()) return
  opening = true
  const begun = await ask(kovela.errorReports.begin(collectScreen(home)))
  opening = false
  if (!home.isCurrent()) return
  if (begun.ok) reportDialog(home, begun.data)
  else toast(begun)
}

/** Three steps: what is wrong, what exactly will be sent, and that it has arrived. */
function reportDialog(home: Home, begun: ErrorReportBegun) {
  const view = modal('오류 신고', { wide: true, persistent: true })
  const { dialog, body, auxiliary, leave } = view
  dialog.addEventListener('close', () => void ask(kovela.errorReports.discard()))
  const problem = element('p', undefined, 'error')
  problem.role = 'alert'
  const say = (text: string) => (problem.textContent = text)
  const form = reportForm(home.currentPage(), begun, say)

  function showStep(content: readonly Node[], ...buttons: HTMLButtonElement[]) {
    say('')
    body.replaceChildren(...content)
    auxiliary.replaceChildren()
    leave.parentElement?.replaceChildren(leave, ...buttons)
  }

  const next = view.submit('다음', async () => {
    if (!form.isComplete()) return
    next.disabled = true
    say('')
    const answer = await ask(kovela.errorReports.preview(form.input()))
    next.disabled = false
    if (!dialog.open) return
    if (answer.ok) showPreview(answer.data)
    else say(answer.error.message)
  })

  const previous = button('이전', showForm)
  const send = view.submit('전송', async () => {
    send.disabled = previous.disabled = true
    say('')
    const answer = await ask(kovela.errorReports.send())
    if (answer.ok) dispatchEvent(new Event(REPORT_SENT))
    if (!dialog.open) return
    send.disabled = previous.disabled = false
    if (answer.ok) {
      showReceipt(answer.data.screenshot === 'failed', answer.data.reference === 'failed')
      return
    }
    say(`신고를 보내지 못했습니다. (${answer.error.message}) 파일로 저장하거나 복사해 주세요.`)
    auxiliary.replaceChildren(save, copy)
  })

  /** The ways out when nothing can be sent. */
  const save = button('파일로 저장', async () => {
    const answer = await ask(kovela.errorReports.save())
    if (!answer.ok) say(answer.error.message)
  })
  const copy = button('복사', async () =>
    toast(await ask(kovela.errorReports.copy()), '신고 내용을 복사했습니다.'),
  )

  function showForm() {
    showStep([...form.parts, problem], next)
    form.focus()
  }

  function showPreview(preview: ErrorReportPreview) {
    const [notice, ...rest] = reportPreview(preview, form.input().area)
    showStep([notice, problem, ...rest], previous, send)
    send.focus()
  }

  function showReceipt(noScreenshot: boolean, noReference: boolean) {
    const lost = [...(noScreenshot ? ['스크린샷은'] : []), ...(noReference ? ['참고 이미지는'] : [])]
    const toReports = button('신고 내역 보기', () => {
      view.close()
      home.go('reports')
    })
    showStep(
      [
        element('p', '신고가 접수되었습니다. 신고 내역에서 진행상황과 답변을 볼 수 있습니다.'),
        ...lost.map((what) =>
          element('p', `${what} 올리지 못했습니다. 신고 내용은 정상으로 접수되었습니다.`, 'alert warning'),
        ),
      ],
      toReports,
    )
    leave.textContent = '닫기'
    leave.focus()
  }

  showForm()
}
