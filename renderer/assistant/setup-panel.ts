import type { AgentId } from '../../shared/agent/agent-record'
import { AGENT_SETUP, installCommand } from '../../shared/agent/agent-setup'
import { button, element } from '../ui/elements'
import type { Agents } from './agents'

const NOT_FOUND = '아직 찾지 못했습니다. 터미널 창의 안내가 끝났는지 확인해 주세요.'
const OPENED = '터미널 창이 열렸습니다. 안내를 따라 마친 뒤 코벨라로 돌아오세요.'
const RESTART =
  '설치했는데 계속 이 화면이면 코벨라를 완전히 종료(트레이·메뉴 막대에서 종료)한 뒤 다시 켜 주세요.'
const COPIED_MS = 1500

/** What has come of one agent's set-up. It outlives the elements that show it. */
interface Progress {
  busy: boolean
  message: string
  failed: boolean
  /** The commands to type are shown. */
  isOpen: boolean
}

/** Leads a seller through installing an agent and logging in, in a terminal that the application opens. */
export function setupPanel(agents: Agents, isCurrent: () => boolean) {
  const panel = element('section', undefined, 'agent-setup')
  panel.ariaLabel = 'AI 설치 안내'
  const all = new Map<AgentId, Progress>()
  let shown: AgentId = 'claude'
  /** Shows the progress in the elements of this moment. */
  let apply = () => {}

  function progressOf(id: AgentId): Progress {
    const known = all.get(id) ?? { busy: false, message: '', failed: false, isOpen: false }
    all.set(id, known)
    return known
  }

  function tell(id: AgentId, change: Partial<Progress>) {
    if (!isCurrent()) return
    const progress = Object.assign(progressOf(id), { failed: false }, change)
    // The commands are the way out.
    progress.isOpen ||= progress.failed
    if (id === shown) apply()
  }

  /** Runs one step at a time. It returns what the seller is told at the end. */
  async function run(id: AgentId, message: string, step: () => Promise<Partial<Progress>>) {
    if (progressOf(id).busy) return
    tell(id, { busy: true, message })
    tell(id, { ...(await step()), busy: false })
  }

  const begin = (id: AgentId) =>
    run(id, '', async () => {
      const answer = await kovela.agent.setup(id).catch(() => undefined)
      if (answer === undefined) {
        return { message: '터미널을 열지 못했습니다. 아래 명령을 직접 실행해 주세요.', failed: true }
      }
      if (!answer.ok) return { message: answer.error.message, failed: true }
      return answer.data.mode === 'ready' ? lookAgain(id) : { message: OPENED }
    })

  async function lookAgain(id: AgentId): Promise<Partial<Progress>> {
    await agents.detect()
    if (agents.problem) return { message: agents.statusOf(id), failed: true }
    return { message: agents.isReady(id) ? '' : NOT_FOUND }
  }

  function steps(id: AgentId): HTMLElement {
    const { subscription, pricingUrl } = AGENT_SETUP[id]
    const { installed = false, version } = agents.of(id) ?? {}
    const terminal = kovela.platform === 'win32' ? 'PowerShell 창' : '터미널 창'
    const start = (text: string) => {
      const made = button(text, () => begin(id))
      made.className = 'filled'
      return made
    }
    const check = button('설치 확인', () => run(id, '확인 중…', () => lookAgain(id)))
    const message = element('p')
    message.role = 'status'
    const pricing = element('a', '요금제 보기 ↗')
    pricing.href = pricingUrl
    pricing.target = '_blank'
    pricing.rel = 'noopener noreferrer'

    const list = element('ol', undefined, 'guide-steps')
    list.append(
      stepOf('구독', element('p', subscription, 'muted'), pricing),
      installed
        ? stepOf('설치', element('p', `설치됨 ✓${version ? ` (${version})` : ''}`, 'done'))
        : stepOf(
            '설치',
            start('터미널에서 설치 시작'),
            element('p', `${terminal}이 열리고 설치가 자동으로 진행됩니다(1~2분).`, 'muted'),
          ),
      installed
        ? stepOf(
            '로그인',
            start('터미널에서 로그인'),
            element(
              'p',
              `${terminal}이 열리고 로그인이 자동으로 진행됩니다. 브라우저가 열리면 로그인해 주세요.`,
              'muted',
            ),
          )
        : stepOf(
            '로그인',
            element(
              'p',
              '설치가 끝나면 같은 창에서 로그인이 이어집니다. 브라우저가 열리면 로그인해 주세요.',
              'muted',
            ),
          ),
      stepOf('확인', check, message),
    )
    const help = commands(id)
    help.addEventListener('toggle', () => (progressOf(id).isOpen = help.open))
    const controls = list.querySelectorAll('button')
    apply = () => {
      const { busy, message: text, failed, isOpen } = progressOf(id)
      for (const control of controls) control.disabled = busy
      message.textContent = text
      message.className = failed ? 'error' : 'muted'
      help.open = isOpen
    }
    const whole = element('div')
    whole.append(list, help)
    return whole
  }

  return {
    element: panel,
    /** Shows what this agent still needs, or nothing when it is ready. */
    show(id: AgentId) {
      shown = id
      apply = () => {}
      panel.hidden = agents.isReady(id)
      panel.replaceChildren()
      if (panel.hidden) {
        Object.assign(progressOf(id), { message: '', failed: false })
        return
      }
      panel.append(element('h3', `${AGENT_SETUP[id].label} 준비하기`))
      if (!agents.isSettled) return
      panel.append(
        element(
          'p',
          'AI 도우미는 이 PC에 설치한 Claude Code나 Codex로 대화합니다. 둘 중 하나만 준비하면 됩니다.',
          'muted',
        ),
        steps(id),
      )
      apply()
    },
  }
}

function stepOf(title: string, ...content: HTMLElement[]) {
  const made = element('li')
  made.append(element('strong', title), ...content)
  return made
}

function commands(id: AgentId) {
  const isWindows = kovela.platform === 'win32'
  const made = element('details')
  const content = element('div', undefined, 'folded-part')
  content.append(
    element(
      'p',
      `${isWindows ? '시작 메뉴에서 PowerShell을 찾아 열고' : '터미널 앱을 열고'}, 아래 명령을 복사해 붙여넣은 뒤 Enter를 누르세요.`,
      'muted',
    ),
    command('설치 명령', installCommand(AGENT_SETUP[id], kovela.platform)),
    command('로그인 명령', AGENT_SETUP[id].login),
    element('p', RESTART, 'muted'),
  )
  made.append(element('summary', '설치가 잘 안 되나요?'), content)
  return made
}

function command(name: string, text: string) {
  const made = element('div', undefined, 'copied-text')
  const copy = button('복사', async () => {
    const answer = await kovela.app.copyText(text).catch(() => undefined)
    copy.textContent = answer?.ok ? '복사됨' : '복사 실패'
    setTimeout(() => (copy.textContent = '복사'), COPIED_MS)
  })
  copy.ariaLabel = `${name} 복사`
  made.append(element('strong', name), element('pre', text, 'text-preview code'), copy)
  return made
}
