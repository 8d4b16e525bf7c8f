import type { UpdateState } from '../../shared/notices/update-state'
import { button, element } from '../ui/elements'

interface VersionActions {
  toAppSettings: () => void
  check: () => void
  restart: () => void
}

/** The spinner stays this long even if the check ends at once, so that the seller sees that it ran. */
const SPIN_MS = 900
const RESULT_MS = 2500

/** The version at the end of the status bar, with the state of its update. */
export function versionButton(actions: VersionActions) {
  const made = button('', press)
  made.className = 'quiet version-button'
  made.hidden = true
  const spinner = element('span', undefined, 'spinner')
  const number = element('span', undefined, 'digits only-seen')
  const text = element('span', undefined, 'state')
  made.append(spinner, number, text)

  let state: UpdateState | undefined
  let spinUntil = 0
  let resultUntil = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function render() {
    if (state === undefined) return
    const now = Date.now()
    const working = ['downloading', 'ready', 'deferred'].includes(state.status)
    const shown = now < spinUntil && !working ? 'checking' : state.status
    const words = wordsOf(shown, state, now < resultUntil)
    made.hidden = false
    made.dataset.status = shown
    spinner.hidden = shown !== 'checking'
    number.dataset.text = `v${state.currentVersion}`
    text.textContent = words
    text.hidden = words === ''
    made.title = `코벨라 v${state.currentVersion}\n${state.message}\n\n${hintOf(shown, state)}`
    made.ariaLabel = `코벨라 버전 ${state.currentVersion}${words && `, ${words}`}`
    clearTimeout(timer)
    const next = [spinUntil, resultUntil].find((time) => time > now)
    if (next !== undefined) timer = setTimeout(render, next - now)
  }

  function press() {
    switch (state?.status) {
      case undefined:
        return
      case 'ready':
        actions.restart()
        return
      case 'checking':
      case 'downloading':
      case 'deferred':
        actions.toAppSettings()
        return
      case 'idle':
      case 'latest':
      case 'error':
      case 'dev':
        spinUntil = Date.now() + SPIN_MS
        resultUntil = spinUntil + RESULT_MS
        render()
        actions.check()
    }
  }

  const show = (next: UpdateState) => {
    state = next
    render()
  }
  return { element: made, show }
}

function wordsOf(shown: UpdateState['status'], { percent = 0 }: UpdateState, tellsResult: boolean): string {
  const words: Record<UpdateState['status'], string> = {
    checking: '확인 중…',
    downloading: `받는 중 ${Math.round(percent)}%`,
    ready: '새 버전 준비됨 · 재시작',
    deferred: '작업 후 재시작',
    error: '확인 실패',
    latest: tellsResult ? '최신 버전' : '',
    dev: tellsResult ? '개발 실행 — 확인 안 함' : '',
    idle: '',
  }
  return words[shown]
}

function hintOf(shown: UpdateState['status'], { version }: UpdateState): string {
  if (shown === 'ready') return `누르면 지금 재시작해 ${version ? `v${version}` : '새 버전'}을 적용합니다`
  return shown === 'checking' || shown === 'downloading' || shown === 'deferred'
    ? '누르면 앱 설정에서 자세히 봅니다'
    : '누르면 업데이트를 확인합니다'
}
