/*
 * Builds the button in the bar and the drawer beside the page, and connects them to two
 * conversations that live side by side, one per agent. `selected` decides which of them is drawn;
 * events are handed out by their own agent id, so the other one keeps growing unseen. State
 * changes lead back to `draw` or `drawConversation`, which derive what is visible and enabled from
 * `agents` and the current conversation. Everything that listens outside the two elements is
 * collected in `ends` and released by `end()`, after which late answers are ignored.
 */
import { AGENT_GUIDE, AGENT_GUIDE_LIMITS } from '../../shared/agent/agent-guide'
import { type AgentId, agentIds } from '../../shared/agent/agent-record'
import { AGENT_SETUP } from '../../shared/agent/agent-setup'
import type { Home, HomePart } from '../frame/home-parts'
import { openErrorReport } from '../support/report-dialog'
import { ask } from '../ui/bridge'
import { whenFocusIsCovered } from '../ui/covered-focus'
import { button, element } from '../ui/elements'
import { COVER_CLOSED } from '../ui/hooks'
import { Agents } from './agents'
import { Conversation } from './conversation'
import { setupPanel } from './setup-panel'
import { askToWrite } from './write-question'

/** The agent that the seller has chosen. */
const AGENT_KEY = 'kovela.aiAgent'
/** From here on the end of the conversation counts as in view, and stays in view. */
const NEAR_END_PX = 40

/** A drawer in which the seller talks with an AI program of this computer, which reads and changes the shop's data. */
export function assistant(home: Home): HomePart {
  // Answers can arrive after `end()`. This flag makes `isCurrent` false for them, even if `home`
  // itself is still current.
  let hasEnded = false
  const isCurrent = () => !hasEnded && home.isCurrent()
  // The stored text counts only if it is a known id. Nothing stored, or an unknown value, gives
  // 'claude'.
  let selected: AgentId = agentIds.find((id) => id === localStorage.getItem(AGENT_KEY)) ?? 'claude'
  // Set by a press on a tab, so that a first answer arriving later does not move the seller away
  // from that tab.
  let hasChosen = false
  let isOpen = false
  const agents = new Agents({
    isCurrent,
    changed(isFirst) {
      // Not stored: next time the seller's own choice counts again.
      if (isFirst && !hasChosen && !agents.isReady(selected)) selected = agents.firstReady() ?? selected
      draw()
    },
  })
  const conversationWith = (id: AgentId) =>
    new Conversation(id, {
      isCurrent,
      // The other agent's log still takes its text in; it just needs no redraw until its tab is
      // chosen.
      changed() {
        if (id === selected) drawConversation()
      },
    })
  const conversations: Record<AgentId, Conversation> = {
    claude: conversationWith('claude'),
    codex: conversationWith('codex'),
  }
  // A function, because `selected` changes; code that waits for something must keep the result
  // instead of asking again.
  const conversation = () => conversations[selected]

  const chip = button('', () => show(!isOpen))
  chip.className = 'quiet'
  chip.title = 'Claude Code 또는 Codex로 코벨라 기능을 대화로 씁니다'
  chip.ariaLabel = 'AI 도우미 (베타)'
  chip.append('AI 도우미', beta())

  const drawer = element('aside', undefined, 'assistant')
  drawer.ariaLabel = 'AI 도우미'
  const help = button('도움말', toggleExamples)
  const restart = button('새 대화', () => {
    conversation().restart()
    field.focus()
  })
  // The focus moves out first, since hiding the drawer with the focus inside would lose it.
  const leave = () => {
    chip.focus()
    show(false)
  }
  const close = button('×', leave)
  close.ariaLabel = '닫기'
  for (const tool of [help, restart, close]) tool.className = 'quiet'
  const title = element('h2', 'AI 도우미')
  title.append(beta())
  const head = element('header')
  head.append(title, help, restart, close)

  const tabs = element('div', undefined, 'text-tabs')
  tabs.role = 'tablist'
  tabs.ariaLabel = '대화할 AI'
  const tabOf = new Map(
    agentIds.map((id) => {
      const tab = button(AGENT_SETUP[id].label, () => choose(id))
      tab.role = 'tab'
      tabs.append(tab)
      return [id, tab]
    }),
  )
  const status = element('p')
  status.role = 'status'
  const notice = element('p', '베타 기능이라 오류가 있을 수 있습니다. 문제가 생기면 ', 'muted')
  const report = button('오류 신고', () => openErrorReport(home))
  report.className = 'link'
  notice.append(report, '로 알려 주세요.')

  const setup = setupPanel(agents, isCurrent)
  // Replaces what is in the field but does not send it, so the seller can still change the
  // question.
  const examples = exampleQuestions((question) => {
    field.value = question
    field.focus()
  })
  const body = element('div', undefined, 'assistant-body scroll')
  body.append(setup.element, examples, ...agentIds.map((id) => conversations[id].log))

  const field = element('textarea')
  field.rows = 3
  field.ariaLabel = '질문'
  field.placeholder = '예: 오늘 발주할 주문 알려줘'
  // One button for both jobs: what it does is decided at the press. A failed cancel is ignored,
  // and the button goes on offering to stop while the turn runs.
  const action = button('', () => {
    if (conversation().isRunning) void kovela.agent.cancel(selected).catch(() => {})
    else void send()
  })
  const composer = element('footer')
  composer.append(field, action)
  drawer.append(head, tabs, status, notice, body, composer)
  home.bar.add(chip)
  home.drawers.add(drawer)

  function draw() {
    for (const [id, tab] of tabOf) tab.ariaSelected = String(id === selected)
    status.textContent = agents.statusOf(selected)
    status.className = agents.problem ? 'error' : 'muted'
    setup.show(selected)
    drawConversation()
  }

  function drawConversation() {
    const current = conversation()
    const isReady = agents.isReady(selected)
    const { isRunning, isSending } = current
    // Measured before anything below is shown or hidden, as that changes the height. With a height
    // of 1000 and 400 in view, a `scrollTop` of 561 follows (961 > 960), while 560 does not.
    const follows = body.scrollTop + body.clientHeight > body.scrollHeight - NEAR_END_PX
    for (const id of agentIds) {
      conversations[id].log.hidden = id !== selected || !isReady || current.isEmpty
    }
    // A choice made with the help button wins. Until there is one, examples show as long as the
    // conversation is empty.
    const showsExamples = isReady && (current.showsExamples ?? current.isEmpty)
    examples.hidden = !showsExamples
    help.hidden = !isReady
    help.ariaPressed = help.ariaExpanded = String(showsExamples)
    field.disabled = !isReady
    // A running answer keeps the composer in view even if the agent is no longer ready; otherwise
    // it could not be stopped.
    composer.hidden = restart.hidden = !isReady && !isRunning
    action.textContent = isRunning ? '중지' : '보내기'
    action.className = isRunning ? '' : 'filled'
    // Stopping is possible during the whole turn. Sending is not, while the agent is not ready or
    // an earlier question is still being handed over.
    action.disabled = !isRunning && (!isReady || isSending)
    // Whoever has scrolled up is reading there.
    if (follows) toEnd()
  }

  /** Examples and the set-up are read from their start. */
  const toEnd = () => (body.scrollTop = conversation().isEmpty ? 0 : body.scrollHeight)

  function choose(id: AgentId) {
    if (id === selected) return
    selected = id
    hasChosen = true
    localStorage.setItem(AGENT_KEY, id)
    // Drawing comes before scrolling, because `toEnd` needs the height of the log that is now
    // visible.
    draw()
    toEnd()
  }

  function toggleExamples() {
    // Reads the state as last drawn, so the first press also works when the examples are shown by
    // default. The choice is kept in the conversation, so each agent has its own.
    const next = help.ariaPressed === 'false'
    conversation().showsExamples = next
    drawConversation()
    if (next) examples.scrollIntoView({ block: 'start' })
  }

  async function send() {
    // Held across the wait below, since the seller may change tabs before the question is taken.
    const current = conversation()
    const question = field.value.trim()
    // Enter reaches this without the button, so a disabled button alone would not hold back a
    // second question.
    if (!agents.isReady(selected) || current.isSending || current.isRunning || question === '') return
    // Being at the end now makes `drawConversation` follow the new question and its answer.
    toEnd()
    const isTaken = await current.ask(question)
    // What the seller has typed meanwhile stays.
    if (isTaken && field.value.trim() === question) field.value = ''
  }

  // From anywhere else the key belongs to the page, which is used beside it.
  for (const part of [chip, drawer]) {
    part.addEventListener('keydown', (event) => {
      if (event.key !== 'Escape' || event.isComposing || !isOpen) return
      event.preventDefault()
      // An Escape used up here must not also act on something further out in the page.
      event.stopPropagation()
      leave()
    })
  }
  field.addEventListener('keydown', (event) => {
    // Enter belongs to the input method while a Korean syllable is being composed.
    // oxlint-disable-next-line typescript/no-deprecated -- some of them tell it only by this code
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing || event.keyCode === 229) return
    event.preventDefault()
    void send()
  })

  function show(next: boolean) {
    isOpen = next
    drawer.hidden = !next
    chip.ariaExpanded = String(next)
    // Closing needs no look for agents; it only tells the page that the covered area is free
    // again.
    if (!next) {
      dispatchEvent(new Event(COVER_CLOSED))
      return
    }
    // Each opening looks again, but does not wait: the focus below goes by what is known so far.
    void agents.detect()
    toEnd()
    if (!field.disabled) field.focus()
  }

  /** The window may have closed in the middle of an answer. */
  async function recall() {
    const answer = await ask(kovela.agent.conversations())
    // If the question fails, the conversations simply start empty.
    if (!isCurrent() || !answer.ok) return
    for (const one of answer.data) conversations[one.agentId].recall(one)
  }

  /** The seller comes back from the terminal. */
  const onFocus = () => {
    // A ready agent is left alone, so ordinary switching between windows does not start a new look
    // each time.
    if (isOpen && !agents.isReady(selected)) void agents.detect()
  }
  addEventListener('focus', onFocus)
  // Kept by request id, so that the end of a request finds the question on the screen. An end for
  // an unknown id does nothing.
  const questions = new Map<string, ReturnType<typeof askToWrite>>()
  const ends = [
    () => removeEventListener('focus', onFocus),
    whenFocusIsCovered(drawer, () => show(false)),
    kovela.agent.onEvent((event) => {
      // Goes by the agent in the event, not by the selected one, which lets an answer run on
      // behind another tab.
      if (isCurrent()) conversations[event.agentId].take(event)
    }),
    kovela.agent.onConfirm((request) => {
      if (isCurrent()) questions.set(request.requestId, askToWrite(request))
    }),
    kovela.agent.onConfirmEnd((requestId) => questions.get(requestId)?.expire()),
  ]
  drawer.hidden = true
  chip.ariaExpanded = 'false'
  // The first drawing happens before any answer and shows that the check is running. The two
  // questions below then fill in the agents and the earlier conversations, in whichever order they
  // return.
  draw()
  void agents.detect()
  void recall()

  return {
    end() {
      // Comes first, so that whatever the steps below set off already finds the assistant ended.
      hasEnded = true
      for (const end of ends) end()
      // Questions still open are closed with the page instead of staying on the screen after the
      // session.
      for (const question of questions.values()) question.close()
      chip.remove()
      drawer.remove()
    },
  }
}

/**
 * The word sits in a data attribute, so it is not part of the element's text. The button in the
 * bar therefore names it in its own `ariaLabel`.
 */
function beta() {
  const made = element('small', undefined, 'only-seen')
  made.dataset.text = '베타'
  return made
}

/** Questions that the seller can take over and change before they are sent. */
function exampleQuestions(take: (question: string) => void) {
  const made = element('section', undefined, 'example-questions')
  made.ariaLabel = '질문 예시'
  for (const { title, note, examples } of AGENT_GUIDE) {
    const group = element('div')
    group.append(element('h3', title))
    if (note) group.append(element('p', note, 'muted small-text'))
    group.append(...examples.map((question) => button(question, () => take(question))))
    made.append(group)
  }
  made.append(element('p', AGENT_GUIDE_LIMITS, 'muted'))
  return made
}
