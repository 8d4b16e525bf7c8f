import type { DiagnosticsSnapshot, HealthRow } from '../../shared/diagnostics/log-record'
import { diagnosticName, diagnosticPauseCopy } from '../../shared/diagnostics/operation-names'
import type { Home } from '../frame/home-parts'
import { ask } from '../ui/bridge'
import { button, element, mark } from '../ui/elements'
import { keyedList } from '../ui/lists/keyed-list'
import { afterPress } from '../ui/repaint'
import { openErrorReport } from './report-dialog'

export const hasFailedCheck = ({ contractChecks }: DiagnosticsSnapshot): boolean =>
  contractChecks.some(({ ok, status }) => !ok && status !== 'unknown')

export const operationOf = ({ area, operation }: HealthRow): string => `${area}.${operation}`

/** On every page, as long as automatic work stands still or a center no longer looks as we know it. */
export function problemBanner(home: Home) {
  const banner = element('div', undefined, 'problem-banner')
  banner.role = 'alert'
  banner.hidden = true
  const items = element('div', undefined, 'items')
  const buttons = element('div', undefined, 'button-row in-row')
  buttons.append(
    button('자세히', () => home.go('diagnostics')),
    button('오류 신고', () => openErrorReport(home)),
  )
  banner.append(mark('alert'), items, buttons)
  home.banner.add(banner)

  const showItems = keyedList<{ key: string; text: string; row?: HealthRow }>(items, {
    key: ({ key }) => key,
    signature: ({ text }) => text,
    draw({ text, row }) {
      const item = element('div', undefined, 'in-row button-row')
      item.append(element('p', text), ...(row ? resume(row) : []))
      return item
    },
  })
  let shown: DiagnosticsSnapshot | undefined
  const draw = () => {
    if (shown === undefined) return
    const { health, pauseReasons } = shown
    const paused = health
      .filter((row) => row.paused)
      .map((row) => {
        const key = operationOf(row)
        return { key, text: diagnosticPauseCopy(row, pauseReasons[key]).banner, row }
      })
    const failed =
      paused.length === 0 && hasFailedCheck(shown)
        ? [{ key: 'check', text: '스마트스토어센터 화면 점검에 실패했습니다' }]
        : []
    banner.hidden = paused.length + failed.length === 0
    showItems([...paused, ...failed])
  }
  return (snapshot: DiagnosticsSnapshot) => {
    shown = snapshot
    // A new line moves the page below it.
    afterPress(draw)
  }
}

/** Lets automatic work go on. When it does, the next snapshot takes the button away. */
export function resume(row: HealthRow): [HTMLButtonElement, HTMLElement] {
  const problem = element('p', undefined, 'error')
  problem.role = 'alert'
  const made = button('다시 시작', async () => {
    made.disabled = true
    problem.textContent = ''
    const answer = await ask(kovela.diagnostics.resume(operationOf(row)))
    // Also after a success: the work may stand still again before this is redrawn.
    made.disabled = false
    if (!answer.ok) problem.textContent = answer.error.message
  })
  made.ariaLabel = `${diagnosticName(row)} 다시 시작`
  return [made, problem]
}
