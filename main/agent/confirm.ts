import { randomUUID } from 'node:crypto'
import type { AgentConfirmRequest, WriteRequest } from '../../shared/agent/agent-record'
import { MINUTE } from '../../shared/base/time'
import type { Clock } from '../base/clock'

/** Agents wait longer for a tool: the change comes after the answer. */
const PATIENCE_MS = 5 * MINUTE

interface ConfirmDeps {
  clock: Pick<Clock, 'after'>
  /** Somebody could see the question. */
  hasWindow: () => boolean
  ask: (request: AgentConfirmRequest) => void
  /** Told of a question that ended without the seller's answer: a later one would change nothing. */
  withdraw: (requestId: string) => void
}

/** Has the seller approve what an agent wants to change. Whatever is not a clear yes is a no. */
export class WriteConfirmations {
  readonly #open = new Map<string, (approved: boolean) => void>()

  constructor(private readonly deps: ConfirmDeps) {}

  /** `gone` ends the question: the agent that has asked was stopped, or has failed. */
  readonly confirmWrite = async (write: WriteRequest, gone?: AbortSignal): Promise<boolean> => {
    if (!this.deps.hasWindow() || gone?.aborted) return false
    const requestId = randomUUID()
    const { detail, warning, ...request } = write
    return new Promise((resolve) => {
      const end = () => this.#withdraw(requestId)
      const cancel = this.deps.clock.after(PATIENCE_MS, end)
      gone?.addEventListener('abort', end)
      this.#open.set(requestId, (approved) => {
        cancel()
        gone?.removeEventListener('abort', end)
        resolve(approved)
      })
      this.deps.ask({ requestId, ...request, ...(detail && { detail }), ...(warning && { warning }) })
    })
  }

  /** An answer that comes too late, or a second one, changes nothing. */
  readonly reply = (requestId: string, approved: unknown) => {
    const settle = this.#open.get(requestId)
    this.#open.delete(requestId)
    settle?.(approved === true)
  }

  readonly refuseAll = () => {
    for (const requestId of this.#open.keys()) this.#withdraw(requestId)
  }

  #withdraw(requestId: string) {
    this.reply(requestId, false)
    this.deps.withdraw(requestId)
  }
}
