import { AGENT_SETUP } from '../../shared/agent/agent-setup'
import { type AgentId, agentIds, type AgentInstall } from '../../shared/agent/agent-record'

interface AgentsOptions {
  /** What is shown is outdated. `isFirst` marks the first answer. */
  changed: (isFirst: boolean) => void
  isCurrent: () => boolean
}

/** Which AI programs this computer has, as far as the page knows. */
export class Agents {
  #installs: readonly AgentInstall[] | undefined
  #shown = ''
  #asking: Promise<void> | undefined
  /** Why the last question got no answer. What was known before stays in force. */
  problem = ''

  constructor(private readonly options: AgentsOptions) {}

  /** False until something is known, or the first question has failed. */
  get isSettled(): boolean {
    return this.#installs !== undefined || this.problem !== ''
  }

  of(id: AgentId): AgentInstall | undefined {
    return this.#installs?.find((one) => one.id === id)
  }

  isReady(id: AgentId): boolean {
    const { installed = false, loggedIn = false } = this.of(id) ?? {}
    return installed && loggedIn
  }

  firstReady(): AgentId | undefined {
    return agentIds.find((id) => this.isReady(id))
  }

  /** What the line above the conversation says. */
  statusOf(id: AgentId): string {
    if (this.problem) return `AI 설치 상태를 확인하지 못했습니다: ${this.problem}`
    if (this.#installs === undefined) return '확인 중…'
    const { installed, loggedIn, version } = this.of(id) ?? {}
    if (!installed) return '설치되지 않음'
    const name = [AGENT_SETUP[id].label, version].filter(Boolean).join(' ')
    return loggedIn ? name : `${name} · 로그인 필요`
  }

  /** Looks anew. Whoever asks meanwhile gets the same answer. */
  readonly detect = (): Promise<void> => {
    this.#asking ??= this.#detect().finally(() => {
      this.#asking = undefined
    })
    return this.#asking
  }

  async #detect() {
    const answer = await kovela.agent.detect().catch(() => undefined)
    if (!this.options.isCurrent()) return
    if (answer?.ok !== true) {
      this.problem = answer?.error.message ?? '잠시 후 다시 시도해 주세요.'
      this.options.changed(false)
      return
    }
    const isFirst = this.#installs === undefined
    const hadProblem = this.problem !== ''
    this.#installs = answer.data
    this.problem = ''
    const now = JSON.stringify(
      answer.data.map(({ id, installed, loggedIn, version, message }) => [
        id,
        installed,
        loggedIn,
        version,
        message,
      ]),
    )
    // Nothing is redrawn for nothing: the seller may be reading or copying there.
    if (isFirst || hadProblem || now !== this.#shown) this.options.changed(isFirst)
    this.#shown = now
  }
}
