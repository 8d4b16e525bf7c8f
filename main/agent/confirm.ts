import { randomUUID } from 'node:crypto'
import type { AgentConfirmRequest, WriteRequest } from '../../shared/agent/agent-record'
import { MINUTE } from '../../shared/base/time'
import type { Clock } from '../base/clock'

/** Agents wait a little longer for a tool. */
const PATIENCE_MS = 5 * MINUTE

interface ConfirmDeps {
  clock: Pick<Clock, 'after'>
  /** Somebody could see the question. */
  hasWindow: () => boolean
  ask: (request: AgentConfirmRequest) => void
}

/** Has the seller approve what an agent wants to change. Whatever is not a clear yes is a no. */
export class WriteConfirmations {
  readonly #open = new Map<string, (approved: boolean) => void>()

  constructor(private readonly deps: ConfirmDeps) {}

  readonly confirmWrite = async (write: WriteRequest): Promise<boolean> => {
    if (!this.deps.hasWindow()) return false
    const requestId = randomUUID()
    const { detail, warning, ...request } = write
    return new Promise((resolve) => {
      const cancel = this.deps.clock.after(PATIENCE_MS, () => this.reply(requestId, false))
      this.#open.set(requestId, (approved) => {
        cancel()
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
    for (const requestId of this.#open.keys()) this.reply(requestId, false)
  }
}
