/*
 * Leads the AI assistant and its connection card in the app settings to the states that are
 * pictured. `options` prepares a fake backend before the page opens, and `go` then presses, types
 * and pushes agent events until the wanted state shows. `askSomething` is the shared start of the
 * answering, confirm and report pictures: it brings a turn to the point where a reply has arrived,
 * and the other two add a confirmation request on top. The order matters, since pushed events need
 * a turn that has already begun on the page.
 */
import type { AgentEvent } from '../../../shared/agent/agent-record'
import { someBackend } from '../fake-backend'
import type { Picture } from './pictures'
import type { Screen } from '../screen'

/**
 * The card is looked up with `querySelector`, which gives null while it is not drawn, and
 * scrolling null would throw. So the text of the settings page has to show first.
 */
async function openConnection(screen: Screen) {
  await screen.press('앱 설정')
  await screen.sees('외부 연동')
  await screen.page.evaluate(`document.querySelector('.connection-card').scrollIntoView()`)
}

const openAssistant = (screen: Screen) => screen.press('AI 도우미 (베타)')

/** What happens in the running turn, one event after the other. */
async function happens(screen: Screen, ...events: AgentEvent[]) {
  // Each event is awaited before the next is sent, so a tool call is seen running before it is
  // seen done.
  for (const event of events) {
    await screen.tell('agent', 'onEvent', event)
  }
}

/**
 * The events of `askSomething` spread this in, so they belong to one turn of one agent.
 */
const inTurn = { turnId: 'turn-1', agentId: 'claude' } as const

/**
 * Sends no event that ends the turn. A caller can therefore push a confirmation request
 * afterwards, as something that comes up while the agent is still at work.
 */
async function askSomething(screen: Screen) {
  await openAssistant(screen)
  await screen.type('질문', '오늘 발주할 주문 알려줘')
  await screen.press('보내기')
  // The stop label stands for a running turn; events pushed before it shows could reach a page
  // that has no turn to add them to.
  await screen.sees('중지')
  // The first two events share `toolUseId` '1', so they are two states of one call and not two
  // calls. The text event uses line breaks and a dash list, which lets the picture show a
  // formatted reply.
  await happens(
    screen,
    { ...inTurn, kind: 'tool', toolUseId: '1', tool: 'list_todo', label: '할 일 목록', state: 'running' },
    { ...inTurn, kind: 'tool', toolUseId: '1', tool: 'list_todo', label: '할 일 목록', state: 'done' },
    {
      ...inTurn,
      kind: 'text',
      text: '발주할 주문은 5건입니다.\n\n- 달토끼상점 2건: 스테인리스 보온 텀블러, 접이식 빨래건조대\n- 구름살림 3건: 규조토 발매트 외 2개\n\n달토끼상점의 텀블러는 마진이 3.2%라 자동 발주가 보류됐습니다.',
    },
  )
}

export const assistantPictures: Picture[] = [
  {
    name: 'assistant',
    go: openAssistant,
  },
  {
    name: 'assistant-missing',
    options: () => {
      const backend = someBackend()
      // Replaces the whole list, so neither agent counts as installed and the page has to offer
      // the installation.
      backend.assistant.installs = [
        { id: 'claude', label: 'Claude Code', installed: false },
        { id: 'codex', label: 'Codex', installed: false },
      ]
      return { backend }
    },
    async go(screen) {
      await openAssistant(screen)
      await screen.press('터미널에서 설치 시작')
      await screen.sees('터미널 창이 열렸습니다')
    },
  },
  {
    name: 'assistant-login',
    options: () => {
      const backend = someBackend()
      // Here one agent is installed but not logged in, which separates the login help from the
      // help for a missing installation.
      backend.assistant.installs = [
        { id: 'claude', label: 'Claude Code', installed: true, loggedIn: false, version: '2.1.4' },
        { id: 'codex', label: 'Codex', installed: false },
      ]
      return { backend }
    },
    async go(screen) {
      await openAssistant(screen)
      await screen.press('설치가 잘 안 되나요?')
      await screen.sees('로그인 명령')
    },
  },
  { name: 'assistant-answering', go: askSomething },
  {
    name: 'assistant-confirm',
    async go(screen) {
      await askSomething(screen)
      // Comes after the reply on purpose: the picture shows the question below a conversation that
      // already has content. Nothing answers the request, so it stays open while the looks are
      // checked.
      await screen.tell('agent', 'onConfirm', {
        requestId: 'request-1',
        tool: 'update_prices',
        title: '판매가 변경',
        lines: ['스토어: 달토끼상점 (스마트스토어)', 'W123456 스테인리스 보온 텀블러: 15,900원'],
      })
      await screen.sees('아래 변경을 실행하려고 합니다')
    },
  },
  {
    name: 'assistant-report',
    async go(screen) {
      await askSomething(screen)
      // `detail` is indented JSON of the same area and description that `lines` tells in words. It
      // is what the press at the end unfolds.
      await screen.tell('agent', 'onConfirm', {
        requestId: 'request-2',
        tool: 'submit_error_report',
        title: '오류 신고 보내기',
        lines: ['영역: 주문', '사용자 설명: 주문 수집이 계속 실패합니다', '스크린샷: 첨부 안 함'],
        detail: JSON.stringify({ area: 'orders', description: '주문 수집이 계속 실패합니다' }, undefined, 2),
        warning:
          '아래는 코벨라에 보낼 실제 내용입니다. AI 1차 분석은 사용자 설명과 따로 확인 전 추정으로 표시됩니다.',
      })
      await screen.press('실제 전송 내용 전체 보기')
    },
  },
  {
    name: 'ai-connection-off',
    async go(screen) {
      await openConnection(screen)
      await screen.sees('꺼져 있어요')
    },
  },
  {
    name: 'ai-connection',
    options: () => {
      const backend = someBackend()
      // The `ai-connection-off` picture leaves this setting as the fake backend has it and expects
      // the text for switched off; this one needs it on to reach the manual setup.
      backend.settings.mcpEnabled = true
      backend.assistant.tokenPersistent = false
      return { backend }
    },
    async go(screen) {
      await openConnection(screen)
      await screen.sees('✓ AI 연결 가능')
      await screen.press('직접 설정하기 (AI별)')
      await screen.press('고급 설정')
      // Runs after both presses because unfolding the sections changes the height of the card. The
      // selector takes the first `details` inside the card and scrolls to its top.
      await screen.page.evaluate(`document.querySelector('.connection-card details').scrollIntoView()`)
    },
  },
]
