import type { AgentConversation, AgentEvent, AgentId, AgentNews } from '../../shared/agent/agent-record'
import { element } from '../ui/elements'

interface ConversationOptions {
  isCurrent: () => boolean
  /** Something to read was added, or the turn has ended. */
  changed: () => void
}

/** The seller's questions to one agent, and its answers. */
export class Conversation {
  readonly log = element('div', undefined, 'chat-log')
  /** Whether the examples are shown. Undefined until the seller has decided. */
  showsExamples: boolean | undefined
  #turnId: string | undefined
  #isSending = false
  /** Events may come before the answer that names their turn. */
  #early: AgentEvent[] = []
  /** Raised by each question and each new conversation: answers to older ones change nothing. */
  #round = 0
  #answer: HTMLElement | undefined
  readonly #tools = new Map<string, HTMLElement>()

  constructor(
    private readonly agentId: AgentId,
    private readonly options: ConversationOptions,
  ) {
    this.log.role = 'log'
    this.log.ariaLabel = '대화'
    // The log scrolls with its surroundings, which take no focus of their own.
    this.log.tabIndex = 0
  }

  get isRunning(): boolean {
    return this.#turnId !== undefined
  }

  get isSending(): boolean {
    return this.#isSending
  }

  get isEmpty(): boolean {
    return !this.log.hasChildNodes()
  }

  /** Resolves to whether the agent has taken the question. */
  async ask(question: string): Promise<boolean> {
    const round = ++this.#round
    this.#isSending = true
    this.#early = []
    this.options.changed()
    const answer = await kovela.agent.send(this.agentId, question).catch(() => undefined)
    if (round !== this.#round || !this.options.isCurrent()) return false
    this.#isSending = false
    const early = this.#early
    this.#early = []
    if (answer?.ok === true) {
      this.#endTurn()
      this.#add('question', question)
      this.#turnId = answer.data.turnId
      this.#showRunning()
      for (const event of early) this.take(event)
    } else {
      this.#fail(answer?.error.message ?? '요청을 보내지 못했습니다. 다시 시도해 주세요.')
    }
    this.options.changed()
    return answer?.ok === true
  }

  /** Forgets everything. What still comes of the running turn is dropped. */
  restart() {
    this.#round++
    this.#isSending = false
    this.#early = []
    this.#endTurn()
    this.showsExamples = undefined
    this.log.replaceChildren()
    void kovela.agent.reset(this.agentId).catch(() => {})
    this.options.changed()
  }

  take(event: AgentEvent) {
    if (this.#isSending) {
      this.#early.push(event)
      return
    }
    // A note comes after the end of its turn.
    if (event.turnId !== this.#turnId && event.kind !== 'note') return
    this.#show(event)
    this.options.changed()
  }

  /** Shows what was said before this page opened, unless the seller has begun anew. */
  recall({ said, turnId }: AgentConversation) {
    if (!this.isEmpty || this.#isSending) return
    for (const one of said) {
      if (one.kind === 'question') this.#add('question', one.text)
      else this.#show(one)
    }
    this.#turnId = turnId
    this.#showRunning()
    this.options.changed()
  }

  #show(news: AgentNews) {
    switch (news.kind) {
      case 'text':
        this.#answer ??= this.#add('answer', '')
        this.#answer.append(news.text)
        break
      case 'tool':
        this.#showTool(news)
        break
      case 'note':
        // Further text stands below.
        this.#answer = undefined
        this.#add('tool', news.text)
        break
      case 'done':
        this.#endTurn()
        break
      case 'error':
        this.#fail(news.message)
        this.#endTurn()
        break
    }
  }

  /** It says only that the tool has ended. What came of it the agent tells in its own words. */
  #showTool({ toolUseId, label, state }: AgentNews & { kind: 'tool' }) {
    // Further text stands below.
    this.#answer = undefined
    const row = this.#tools.get(toolUseId) ?? this.#add('tool', '')
    this.#tools.set(toolUseId, row)
    const ends = { running: '중…', done: '결과 받음', error: '실패' }
    row.textContent = `${label} ${ends[state]}`
    row.classList.toggle('error', state === 'error')
  }

  #fail(message: string) {
    this.#add('error', message).role = 'alert'
  }

  #endTurn() {
    this.#turnId = undefined
    this.#answer = undefined
    this.#tools.clear()
    this.#showRunning()
  }

  #showRunning() {
    this.log.classList.toggle('running', this.isRunning)
  }

  #add(kind: 'question' | 'answer' | 'tool' | 'error', text: string) {
    const made = element('p', text, kind)
    this.log.append(made)
    return made
  }
}
