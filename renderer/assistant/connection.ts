import { withParticle } from '../../shared/base/particles'
import { DEFAULT_MCP_PORT, type McpConnectionInfo, type McpStatus } from '../../shared/mcp/connection'
import type { SettingsPart } from '../frame/app-settings'
import type { Home } from '../frame/home-parts'
import { settingRow, settingsSection } from '../frame/settings-section'
import { ask } from '../ui/bridge'
import { choice } from '../ui/choice'
import { holdFocus } from '../ui/dialogs/hold-focus'
import { button, element } from '../ui/elements'
import { guideLink } from '../ui/guide-link'
import { benefits, clientGuides, clients, connectPrompt, features, snippet } from './connection-texts'

const CLIENT_KEY = 'kovela.mcpClient'
const MASK = '•'.repeat(24)
const SAID_MS = 2000
const PORTS = [1024, 65_535] as const

const NOT_PERSISTENT =
  '이 PC에서 토큰을 안전하게 저장할 수 없어 코벨라를 다시 실행하면 토큰이 바뀝니다. 그때마다 AI 쪽 설정을 다시 해야 합니다.'
const REGENERATE =
  '토큰을 재발급하면 지금 연결된 AI는 더 이상 접속할 수 없습니다. AI 쪽 설정을 다시 해야 합니다. 계속할까요?'

/** Lets the seller connect AI programs of this computer, and tells what they can be asked. */
export function aiConnection({ settings, saveSettings, isCurrent }: Home): SettingsPart {
  let client = clients.find((one) => one === localStorage.getItem(CLIENT_KEY)) ?? 'claude-code'
  const guides = clientGuides()
  let info: McpConnectionInfo | undefined
  let revealed = false
  /** What the card shows of the settings. */
  let shown = ''
  const isOn = () => settings.mcpEnabled === true
  const port = () => settings.mcpPort ?? DEFAULT_MCP_PORT

  const toggle = element('input')
  toggle.type = 'checkbox'
  toggle.role = 'switch'
  toggle.ariaLabel = 'AI 연결 사용'
  const toggleState = element('span')
  const status = element('p')
  status.role = 'status'
  const warning = element('p', NOT_PERSISTENT, 'alert warning')
  const said = element('p', undefined, 'muted')
  said.role = 'status'

  const prompt = preview('연결 프롬프트')
  const code = preview('설정 내용')
  code.classList.add('code')
  const hint = element('p', undefined, 'muted')
  const steps = element('div', undefined, 'connection-steps')
  const chosen = choice(
    '연결할 AI',
    'ai-client',
    clients.map((one) => [one, guides[one].label]),
    (next) => {
      client = next
      localStorage.setItem(CLIENT_KEY, next)
      drawClient()
    },
  )

  const address = readOnly('주소')
  const token = readOnly('토큰')
  const portField = element('input')
  portField.type = 'number'
  portField.ariaLabel = '포트'
  portField.min = String(PORTS[0])
  portField.max = String(PORTS[1])
  const reveal = button('보기', () => showToken(!revealed))

  let quiet: ReturnType<typeof setTimeout> | undefined
  function say(text: string, options: { failed?: boolean; briefly?: boolean } = {}) {
    clearTimeout(quiet)
    said.textContent = text
    said.className = options.failed ? 'error' : 'muted'
    if (options.briefly) quiet = setTimeout(() => (said.textContent = ''), SAID_MS)
  }

  async function readStatus() {
    status.className = 'muted'
    status.textContent = '상태 확인 중…'
    const answer = await ask(kovela.mcp.status())
    if (answer.ok) showStatus(answer.data)
    else tell('error', answer.error.message)
  }

  function showStatus({ enabled, running, error, tokenPersistent }: McpStatus) {
    warning.hidden = tokenPersistent
    if (!enabled) tell('muted', '꺼져 있어요 — 오른쪽 스위치를 켜면 AI가 접속할 수 있어요.')
    else if (running) tell('success', '✓ AI 연결 가능')
    else if (error) tell('error', `연결을 열지 못했습니다: ${error}`)
    else tell('muted', '여는 중…')
  }

  function tell(tone: 'muted' | 'success' | 'error', text: string) {
    status.className = tone
    status.textContent = text
  }

  /** Asks anew each time: an outdated token must never be copied. */
  async function connection(): Promise<McpConnectionInfo | undefined> {
    const answer = await ask(kovela.mcp.connection())
    if (!answer.ok) {
      say(`연결 정보를 가져오지 못했습니다: ${answer.error.message}`, { failed: true })
      return undefined
    }
    info = answer.data
    return info
  }

  function drawClient() {
    const guide = guides[client]
    const visible = revealed && info ? info.token : MASK
    chosen.show(client)
    prompt.textContent = info ? connectPrompt(info, visible) : '불러오는 중…'
    code.textContent = info ? snippet(client, info, visible) : '불러오는 중…'
    token.value = revealed && info ? info.token : `${MASK} (가려짐)`
    reveal.textContent = revealed ? '가리기' : '보기'
    hint.textContent = guide.hint
    const list = element('ol')
    list.append(...guide.steps.map((step) => element('li', step)))
    steps.replaceChildren(element('h4', '연결 방법'), list, element('p', guide.done, 'muted'))
  }

  async function showToken(next: boolean) {
    revealed = next && (await connection()) !== undefined
    drawClient()
  }

  /** The text always has the real token, whatever the card shows. */
  const copyButton = (of: string, name: () => string, text: (current: McpConnectionInfo) => string) => {
    const made = button('복사', async () => {
      const current = await connection()
      if (current !== undefined) await copy(text(current), name())
    })
    made.ariaLabel = `${of} 복사`
    return made
  }

  async function copy(text: string, name: string) {
    const answer = await ask(kovela.app.copyText(text))
    if (answer.ok) say(`${withParticle(name, '을/를')} 복사했습니다.`, { briefly: true })
    else say(answer.error.message, { failed: true })
  }

  async function regenerate() {
    if (!confirm(REGENERATE)) return
    const answer = await ask(kovela.mcp.regenerateToken())
    if (!answer.ok) {
      say(`토큰 재발급 실패: ${answer.error.message}`, { failed: true })
      return
    }
    showStatus(answer.data)
    if ((await connection()) === undefined) return
    drawClient()
    say('새 토큰을 발급했습니다. AI 쪽 설정을 다시 해 주세요.')
  }

  async function save(control: HTMLInputElement, change: { mcpEnabled: boolean } | { mcpPort: number }) {
    const giveBack = holdFocus(whole)
    control.disabled = true
    if (control === toggle) tell('muted', toggle.checked ? '여는 중…' : '닫는 중…')
    // The answer comes when the server has started or stopped.
    const saved = await saveSettings(change)
    if (!isCurrent()) return
    control.disabled = false
    giveBack()
    if (!saved) show()
  }

  toggle.addEventListener('change', () => void save(toggle, { mcpEnabled: !isOn() }))

  function changePort() {
    const wanted = portField.valueAsNumber
    const [least, most] = PORTS
    if (!Number.isInteger(wanted) || wanted < least || wanted > most) {
      say(`포트는 ${least}~${most} 사이의 숫자로 입력하세요.`, { failed: true })
      portField.value = String(port())
    } else if (wanted !== port()) void save(portField, { mcpPort: wanted })
  }

  /** Shows the saved settings, with the token hidden. */
  function show() {
    shown = JSON.stringify([isOn(), port()])
    revealed = false
    toggle.checked = isOn()
    toggleState.textContent = isOn() ? 'AI 연결 켜짐' : 'AI 연결 꺼짐'
    // While it is off, the switch is the next step.
    copyPrompt.className = isOn() ? 'filled' : ''
    address.value = `http://127.0.0.1:${port()}/mcp`
    portField.value = String(port())
    drawClient()
    void readStatus()
    void connection().then(drawClient)
  }

  const control = element('span', undefined, 'button-row muted')
  control.append(toggleState, toggle)
  const about = '평소 쓰는 AI에게 코벨라 현황을 말로 물어볼 수 있어요.'
  const head = settingRow('AI 연결 (MCP)', [about], control, 'label')

  const copyPrompt = button('프롬프트 복사', async () => {
    const current = await connection()
    if (current !== undefined) await copy(connectPrompt(current, current.token), '연결 프롬프트')
  })
  const actions = element('div', undefined, 'button-row says')
  actions.append(copyPrompt, said)

  const snippetRow = element('div', undefined, 'copied-text says')
  snippetRow.append(
    code,
    copyButton(
      '설정 내용',
      () => `${guides[client].label} 설정`,
      (current) => snippet(client, current, current.token),
    ),
  )
  const again = button('재발급', regenerate)
  again.className = 'error'
  const copyAddress = button('복사', () => copy(address.value, '주소'))
  copyAddress.ariaLabel = '주소 복사'

  const whole = element('div', undefined, 'connection-card')
  whole.append(
    head,
    status,
    warning,
    part('AI 연결을 쓰면 좋은 점', list(benefits.map(emphasised))),
    part(
      '간단하게 연결하기',
      element(
        'p',
        '아래 문장을 복사해 Claude Code·Codex·Hermes 같은 AI에 붙여넣으면, AI가 알아서 연결해요.',
        'muted',
      ),
      prompt,
      actions,
    ),
    folded(
      '직접 설정하기 (AI별)',
      'AI마다 명령어나 설정 파일로 직접 연결할 때 펼쳐 보세요.',
      chosen.element,
      snippetRow,
      hint,
      steps,
    ),
    folded(
      '고급 설정',
      '주소·토큰·포트 — 보통은 바꿀 필요 없어요.',
      line('주소', address, copyAddress),
      line(
        '토큰',
        token,
        reveal,
        copyButton(
          '토큰',
          () => '토큰',
          (current) => current.token,
        ),
        again,
      ),
      line('포트', portField, button('변경', changePort)),
      element(
        'p',
        '토큰은 비밀번호와 같습니다. 화면을 공유하는 중에는 [보기]를 누르지 마세요. 토큰을 재발급하거나 포트를 바꾸면 AI 쪽 설정을 다시 해야 합니다. 포트는 다른 프로그램과 겹칠 때만 바꾸세요.',
        'muted',
      ),
    ),
    element('p', 'AI에서 코벨라를 쓰려면 코벨라가 실행 중(트레이 포함)이고 로그인되어 있어야 해요.', 'muted'),
    part('이렇게 물어보세요', element('p', '예시 문장 그대로가 아니어도 괜찮아요.', 'muted'), examples()),
    more(),
  )

  // What a button has done is told beside it: the rest of the card may be out of sight.
  whole.addEventListener(
    'click',
    ({ target }) => {
      const row = target instanceof HTMLButtonElement && target.parentElement
      if (row && row !== said.parentElement && row.matches('.says')) {
        say('')
        row.append(said)
      }
    },
    true,
  )

  return {
    element: settingsSection('외부 연동', whole),
    open: show,
    settings() {
      if (shown !== JSON.stringify([isOn(), port()])) show()
    },
    end: () => clearTimeout(quiet),
  }
}

function preview(name: string) {
  const made = element('pre', undefined, 'text-preview scroll')
  made.tabIndex = 0
  made.role = 'region'
  made.ariaLabel = name
  return made
}

function readOnly(name: string) {
  const made = element('input')
  made.readOnly = true
  made.ariaLabel = name
  return made
}

function part(title: string, ...content: HTMLElement[]) {
  const made = element('section')
  made.append(element('h3', title), ...content)
  return made
}

function folded(title: string, when: string, ...content: HTMLElement[]) {
  const made = element('details')
  const summary = element('summary')
  summary.append(element('strong', title), element('span', when, 'muted'))
  const inside = element('div', undefined, 'folded-part')
  inside.append(...content)
  made.append(summary, inside)
  return made
}

function line(name: string, ...controls: HTMLElement[]) {
  const made = element('div', undefined, 'address-line says')
  made.append(element('span', name), ...controls)
  return made
}

function list(items: readonly HTMLElement[]) {
  const made = element('ul', undefined, 'bullets')
  made.append(...items)
  return made
}

function emphasised(text: string) {
  const item = element('li')
  item.append(...text.split('**').map((piece, index) => (index % 2 === 1 ? element('strong', piece) : piece)))
  return item
}

function examples() {
  const made = element('dl', undefined, 'question-examples')
  for (const [name, example] of features) {
    made.append(element('dt', name), element('dd', `“${example}”`))
  }
  return made
}

function more() {
  const made = element('p', undefined, 'button-row muted')
  made.append('더 자세한 설명은', guideLink('mcp', 'AI 연결 사용법'), '에서 확인하세요.')
  return made
}
