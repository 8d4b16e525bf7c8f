import type { UpdateState } from '../../shared/notices/update-state'
import { ask } from '../ui/bridge'
import { button, element } from '../ui/elements'
import { follow } from '../ui/follow'
import { holdFocus } from '../ui/dialogs/hold-focus'

export interface VersionCard {
  element: HTMLElement
  check: () => Promise<void>
  restart: () => Promise<void>
  end: () => void
}

/** The version and its update for the app settings page. Every new state is passed to `onState`, too. */
export function versionCard(isCurrent: () => boolean, onState: (state: UpdateState) => void): VersionCard {
  const title = element('h3', '현재 버전 확인 중…')
  const status = element('p', undefined, 'muted')
  status.role = 'status'
  const checkButton = button('업데이트 확인', check)
  const restartButton = button('지금 재시작', restart)
  restartButton.className = 'tinted'
  restartButton.hidden = true
  const buttons = element('div', undefined, 'button-row')
  buttons.append(checkButton, restartButton)
  const card = element('section', undefined, 'version-card')
  card.append(title, status, buttons)

  let known: UpdateState | undefined

  function show(state: UpdateState) {
    known = state
    title.textContent = `현재 버전 v${state.currentVersion}`
    status.textContent =
      state.status === 'ready' && state.version
        ? `새 버전 v${state.version} 준비됨 · 재시작하면 적용됩니다`
        : state.message
    checkButton.disabled = state.status === 'checking' || state.status === 'downloading'
    restartButton.hidden = state.status !== 'ready' && state.status !== 'deferred'
    restartButton.disabled = state.status === 'deferred'
    onState(state)
  }

  async function check() {
    const giveBackFocus = holdFocus(card)
    checkButton.disabled = true
    const answer = await ask(kovela.updates.check())
    if (!isCurrent()) return
    checkButton.disabled = false
    if (answer.ok) show(answer.data)
    else if (known) show({ ...known, status: 'error', message: answer.error.message })
    else status.textContent = answer.error.message
    giveBackFocus()
  }

  async function restart() {
    const answer = await ask(kovela.updates.restart())
    if (!answer.ok && isCurrent()) status.textContent = answer.error.message
  }

  const end = follow({ listen: kovela.updates.onUpdated, read: kovela.updates.get, take: show })
  return { element: card, check, restart, end }
}
