/*
 * Plays a seller using the assistant drawer in a real page, with the test itself acting as the
 * agent side. A test sets what the `agent` calls return, presses and types, pushes events with
 * `screen.tell`, and then compares the visible log or the recorded calls. Turn ids tie the two
 * directions together: the answer to `send` names a turn, and the events carry that name. Calls
 * and redraws arrive later than the key that caused them, so tests wait with `sees`, `holds` or
 * `poll` before the next step.
 */
import { expect, test } from 'vitest'
import type { AgentConfirmRequest, AgentEvent } from '../../shared/agent/agent-record'
import { someBackend } from '../testing/fake-backend'
import { refusing, type Screen, type ScreenOptions } from '../testing/screen'
import { stage } from '../testing/test-stage'

const QUESTION = '신규 주문 몇 건이야?'
const ready = { installed: true, loggedIn: true, version: '1' } as const

/**
 * Leaves the drawer open, which also makes the page look for installed agents once more.
 */
async function openChat(options?: ScreenOptions): Promise<Screen> {
  const screen = await stage.open(options)
  await screen.press('AI 도우미 (베타)')
  return screen
}

/**
 * Logs of agents that are not selected stay in the page but are hidden, so the selector skips
 * them. `innerText` gives back tags in an answer as plain characters, which lets a test see that
 * they were not read as HTML.
 */
const logOf = (screen: Screen) =>
  screen.page.evaluate(
    `[...document.querySelectorAll('.chat-log:not([hidden]) > p')].map((one) => one.innerText)`,
  )

/**
 * Returns once the key is pressed, not once the question has gone out. A test that depends on the
 * call must wait for it.
 */
const typeAndSend = async (screen: Screen, question: string) => {
  await screen.type('질문', question)
  await screen.page.keyboard.press('Enter')
}

const say = (screen: Screen, turnId: string, text: string, agentId: 'claude' | 'codex' = 'claude') =>
  screen.tell('agent', 'onEvent', { turnId, agentId, kind: 'text', text })

const happens = (screen: Screen, event: AgentEvent) => screen.tell('agent', 'onEvent', event)

/** Answers to `agent.send` that the test gives when it likes. */
function heldAnswers() {
  // Keeps one resolver for each call of `send`, in call order, so `answer(0, 'a')` settles the
  // first question even after a second was asked. An index that has not been asked yet does
  // nothing.
  const waiting: ((turnId: string) => void)[] = []
  const send = () =>
    new Promise<{ turnId: string }>((resolve) => waiting.push((turnId) => resolve({ turnId })))
  return { send, answer: (index: number, turnId: string) => waiting[index]?.(turnId) }
}

test('an answer that begins before its turn is known is read in order, and others are not mixed in', async () => {
  const held = heldAnswers()
  const screen = await openChat({ handlers: { agent: { send: held.send } } })
  await typeAndSend(screen, QUESTION)
  // The held answer exists only after `send` has run, so `answer(0, ...)` below would be lost
  // without this wait.
  await expect.poll(() => screen.calls('agent.send')).toEqual([['claude', QUESTION]])
  // No turn id is known yet, so the page cannot tell which of these three texts belongs to the
  // question.
  await say(screen, 'old', '지난 답')
  await say(screen, 'a', '<b>8건</b>')
  await say(screen, 'a', '입니다.')
  // Now 'a' is the turn: its two pieces become one paragraph, and the text of 'old' is left out.
  held.answer(0, 'a')
  await screen.sees('중지')
  const tool = { turnId: 'a', agentId: 'claude', kind: 'tool', toolUseId: '1', tool: 't' } as const
  await happens(screen, { ...tool, label: '주문 목록', state: 'running' })
  // The same `toolUseId` as before, so the running line turns into the failed one; the log expects
  // one line for the tool, not two.
  await happens(screen, { ...tool, label: '주문 목록', state: 'error' })
  await say(screen, 'a', '다시 볼게요.')
  await happens(screen, { turnId: 'a', agentId: 'claude', kind: 'done' })
  await screen.sees('보내기')
  // The turn has ended, so this text must not show up in the log.
  await say(screen, 'a', '늦은 말')
  expect(await logOf(screen)).toEqual([QUESTION, '<b>8건</b>입니다.', '주문 목록 실패', '다시 볼게요.'])
})

test('a late answer to an old question does not reach the new conversation', async () => {
  const held = heldAnswers()
  const screen = await openChat({ handlers: { agent: { send: held.send } } })
  await typeAndSend(screen, '지난 질문')
  await expect.poll(() => screen.calls('agent.send').length).toBe(1)
  await screen.press('새 대화')
  // The field is emptied only when a question has been taken. The first one is still unanswered
  // here, so its text has survived the restart.
  await screen.page.evaluate(`findControl('질문').value = ''`)
  await typeAndSend(screen, QUESTION)
  await expect.poll(() => screen.calls('agent.send').length).toBe(2)
  await say(screen, 'new', '첫마디')
  // The old answer comes first on purpose. If it were taken as the turn of the new conversation,
  // the text of 'new' would be dropped.
  held.answer(0, 'old')
  held.answer(1, 'new')
  await screen.sees('첫마디')
  expect(await logOf(screen)).toEqual([QUESTION, '첫마디'])
  expect(screen.calls('agent.reset')).toEqual([['claude']])
})

test('the drawer gives way when Tab leads beneath it, and closes with Escape', async () => {
  const screen = await openChat()
  const isOpen = `!document.querySelector('.assistant').hidden`
  await screen.page.focus('.collect')
  // A key that does not move the focus leaves the drawer open, even though the focus is outside
  // it.
  await screen.page.keyboard.press('Shift')
  expect(await screen.page.evaluate(isOpen)).toBe(true)
  await screen.page.keyboard.press('Tab')
  await screen.holds(`!(${isOpen})`)

  await screen.press('AI 도우미 (베타)')
  await screen.type('질문', QUESTION)
  await screen.page.keyboard.press('Escape')
  await screen.holds(`!(${isOpen})`)
  // The focus goes back to the button that opened the drawer, not to the top of the page.
  expect(await screen.focused()).toBe('button AI 도우미 (베타)')
})

test('a question that is refused stays to be sent again, and Enter sends none while an answer runs', async () => {
  const screen = await openChat({
    handlers: { agent: { send: refusing('INTERNAL', '질문은 4000자 이하로 입력해 주세요.') } },
  })
  await typeAndSend(screen, QUESTION)
  await screen.sees('질문은 4000자 이하로 입력해 주세요.')
  expect(await screen.page.evaluate(`findControl('질문').value`)).toBe(QUESTION)
  // From here on the same question is accepted, so the next Enter can start a turn.
  screen.answer({ agent: { send: () => ({ turnId: 'a' }) } })
  await screen.press('질문')
  // A syllable is being composed: the key belongs to the input method.
  await screen.page.evaluate(`document.activeElement.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, isComposing: true }))`)
  // The one call is the refused question; the composing Enter added none.
  expect(screen.calls('agent.send')).toHaveLength(1)
  await screen.page.keyboard.press('Enter')
  await screen.sees('중지')
  await typeAndSend(screen, '다음 질문')
  // The refused question and the accepted one make two. The Enter pressed during the running turn
  // is not a third.
  expect(screen.calls('agent.send')).toHaveLength(2)
  await screen.press('중지')
  // Pressing stop only asks for the end. The turn is over for the page when this event arrives.
  await happens(screen, { turnId: 'a', agentId: 'claude', kind: 'error', message: '중지했습니다.' })
  await screen.sees('보내기')
  await screen.page.keyboard.press('Enter')
  expect(await logOf(screen)).toContain('중지했습니다.')
  expect(screen.calls('agent.cancel')).toEqual([['claude']])
})

test('an agent goes on answering while the seller talks with the other one', async () => {
  const backend = someBackend()
  backend.assistant.installs = [
    { id: 'claude', label: 'Claude Code', ...ready },
    { id: 'codex', label: 'Codex', ...ready },
  ]
  // Each agent's turn is named after the agent, so the two running turns cannot be mixed up.
  const screen = await openChat({
    backend,
    handlers: { agent: { send: (agentId) => ({ turnId: agentId }) } },
  })
  await typeAndSend(screen, QUESTION)
  await screen.sees('중지')
  await screen.press('Codex')
  // Codex is on show while this arrives for Claude, so it has to land in a log that is hidden at
  // that moment.
  await say(screen, 'claude', '8건입니다.')
  await typeAndSend(screen, '매출은?')
  await screen.sees('중지')
  await say(screen, 'codex', '120만 원입니다.', 'codex')
  expect(await logOf(screen)).toEqual(['매출은?', '120만 원입니다.'])
  await screen.press('Claude Code')
  expect(await logOf(screen)).toEqual([QUESTION, '8건입니다.'])
})

test('a window that opens again goes on with the conversation', async () => {
  const screen = await openChat({
    handlers: {
      agent: {
        // Two questions but only one `done`: the first turn is finished, while 'b' is still
        // running. That is why the stop button is expected right after opening.
        conversations: () => [
          {
            agentId: 'claude',
            turnId: 'b',
            said: [
              { kind: 'question', text: QUESTION },
              { kind: 'text', text: '8건입니다.' },
              { kind: 'done' },
              { kind: 'question', text: '매출은?' },
              { kind: 'text', text: '잠시' },
            ],
          },
        ],
      },
    },
  })
  await screen.sees('중지')
  // Continues the recalled piece: '잠시' and '만요.' must become one paragraph.
  await say(screen, 'b', '만요.')
  await happens(screen, { turnId: 'b', agentId: 'claude', kind: 'done' })
  await screen.sees('보내기')
  expect(await logOf(screen)).toEqual([QUESTION, '8건입니다.', '매출은?', '잠시만요.'])
})

const change: AgentConfirmRequest = {
  requestId: 'r',
  tool: 'update_prices',
  title: '판매가 변경',
  lines: ['달토끼상점 W123456: 15,900원'],
}

test('the Enter that ends a question approves nothing; the next one does, once', async () => {
  // The drawer stays closed here, because a request to change data has to be seen either way.
  const screen = await stage.open()
  await screen.sees('절전 방지')
  const { keyboard } = screen.page
  await screen.tell('agent', 'onConfirm', change)
  await screen.sees('아래 변경을 실행하려고 합니다')
  // These keys fall right after the question appears, when they may still be meant for what the
  // seller was doing. Neither may count as a reply.
  await keyboard.press('Enter')
  await keyboard.press('Escape')
  expect(screen.calls('agent.confirmReply')).toEqual([])
  await expect
    .poll(async () => {
      // Each try presses Enter again, until the question accepts it. A second reply would make the
      // list longer than the expected one.
      await keyboard.press('Enter')
      return screen.calls('agent.confirmReply')
    })
    .toEqual([['r', true]])
  await screen.misses('판매가 변경')
  expect(screen.calls('agent.confirmReply')).toHaveLength(1)
})

// Every way out other than approval has to send `false`, so that the side that asked is not left
// waiting.
test.each([
  ['취소', (screen: Screen) => screen.press('취소')],
  ['×', (screen: Screen) => screen.press('닫기')],
  [
    'the end of the session',
    (screen: Screen) => {
      // The user is gone from the backend before the page hears of it, so both agree that the
      // session is over.
      screen.backend.user = undefined
      return screen.tell('auth', 'onExpired')
    },
  ],
])('%s refuses the change', async (_, leave) => {
  const screen = await stage.open()
  await screen.sees('절전 방지')
  await screen.tell('agent', 'onConfirm', change)
  await screen.sees('아래 변경을 실행하려고 합니다')
  await leave(screen)
  await expect.poll(() => screen.calls('agent.confirmReply')).toEqual([['r', false]])
})

test('a question that has ended says so, and its Enter approves nothing', async () => {
  const screen = await stage.open()
  await screen.sees('절전 방지')
  await screen.tell('agent', 'onConfirm', change)
  await screen.sees('아래 변경을 실행하려고 합니다')
  // The request ends from the other side while its question is still on the screen.
  await screen.tell('agent', 'onConfirmEnd', 'r')
  await screen.sees('실행하지 않았습니다')
  await screen.page.keyboard.press('Enter')
  await screen.misses('판매가 변경')
  // Enter now only closes the question, and the reply that goes out is a refusal.
  await expect.poll(() => screen.calls('agent.confirmReply')).toEqual([['r', false]])
})

/**
 * Both agents are known and not installed, which is different from having no answer yet: the page
 * shows the set-up.
 */
const missing = () => {
  const backend = someBackend()
  backend.assistant.installs = [
    { id: 'claude', label: 'Claude Code', installed: false },
    { id: 'codex', label: 'Codex', installed: false },
  ]
  return backend
}

test('the set-up stays as the seller has left it until something has changed', async () => {
  const backend = missing()
  const screen = await openChat({ backend })
  await screen.press('설치가 잘 안 되나요?')
  const comeBack = () => screen.page.evaluate(`dispatchEvent(new Event('focus'))`)
  // Starting the page and opening the drawer have already asked, so the test counts from here
  // instead of from zero.
  const asked = screen.calls('agent.detect').length
  await comeBack()
  await expect.poll(() => screen.calls('agent.detect').length).toBe(asked + 1)
  await screen.press('설치 확인')
  await screen.sees('아직 찾지 못했습니다.')
  // Two looks brought the same answer as before, so nothing was redrawn and the opened help is
  // still open.
  expect(await screen.page.evaluate(`document.querySelector('.agent-setup details').open`)).toBe(true)
  backend.assistant.installs = [{ id: 'claude', label: 'Claude Code', ...ready }]
  await comeBack()
  // The label and the version '1' in one line, which is how a ready agent is named.
  await screen.sees('Claude Code 1')
  await screen.holds(`!findControl('질문').disabled`)
  // One failed look does not take a working agent away.
  screen.answer({ agent: { detect: refusing('INTERNAL', '셸이 답하지 않습니다') } })
  // Opening the drawer asks again in any case. A `focus` event would not do here, since it is
  // ignored while the selected agent is ready.
  await screen.press('닫기')
  await screen.press('AI 도우미 (베타)')
  await screen.sees('AI 설치 상태를 확인하지 못했습니다: 셸이 답하지 않습니다')
  // The failure shows in the status line, but the last good answer still decides whether the field
  // can be used.
  expect(await screen.page.evaluate(`findControl('질문').disabled`)).toBe(false)
})

test('a terminal that does not open leaves the commands to copy', async () => {
  const screen = await openChat({
    backend: missing(),
    handlers: { agent: { setup: refusing('INTERNAL', '터미널을 찾지 못했습니다') } },
  })
  await screen.press('터미널에서 설치 시작')
  await screen.sees('터미널을 찾지 못했습니다')
  await screen.press('설치 명령 복사')
  await screen.sees('복사됨')
  expect(String(screen.calls('app.copyText')[0])).toContain('install.sh')
})

test('the agent that is ready is shown, and only the choice of the seller is remembered', async () => {
  const backend = missing()
  // Claude is preselected but missing from the answer, so the first answer moves the selection to
  // Codex.
  backend.assistant.installs = [{ id: 'codex', label: 'Codex', ...ready }]
  const screen = await openChat({ backend })
  await screen.sees('Codex 1')
  const stored = () => screen.page.evaluate(`localStorage.getItem('kovela.aiAgent')`)
  // The page moved the selection by itself, and that leaves no trace in the storage.
  expect(await stored()).toBe(null)
  await screen.press('Claude Code')
  await screen.sees('Claude Code 준비하기')
  // A choice counts even for an agent that is not ready yet; its set-up is shown instead of a
  // conversation.
  expect(await stored()).toBe('claude')
})
