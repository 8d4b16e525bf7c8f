import { MINUTE } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import { MarketLaneTimeoutError } from '../traffic/lane'

/** Other work has held the account for too long. */
export class CenterLockError extends CodedError {
  constructor() {
    super('LOCK_TIMEOUT', CENTER_LOCK_MESSAGE, { cls: 'business' })
  }
}

/** Other work has held the marketplace or the account for too long. What waited has sent nothing, and may work later. */
export const hadNoTurn = (error: unknown): boolean =>
  error instanceof CenterLockError || error instanceof MarketLaneTimeoutError

const CENTER_LOCK_MESSAGE = '주문 수집 중입니다. 잠시 후 다시 시도하세요.'

const WAIT_LIMIT_MS = 3 * MINUTE

/**
 * All stores of one account share its browser session, which works for one store at a time. The lock gives the session
 * to one piece of work, from the choice of the store to its last answer, in the order of the calls.
 *
 * It is taken inside the marketplace's lane, and never by work that holds it already.
 */
export class CenterSlotLock {
  /** The locked slots, each with the work that waits for it. */
  readonly #held = new Map<string, (() => void)[]>()

  constructor(private readonly deps: { clock: Clock }) {}

  /** Rejects with a `CenterLockError` when the wait is longer than the limit; the work then never runs. */
  async run<Result>(slotId: string, work: () => Promise<Result>, limitMs = WAIT_LIMIT_MS): Promise<Result> {
    const waiting = this.#held.get(slotId)
    if (waiting) await this.#wait(waiting, limitMs)
    else this.#held.set(slotId, [])
    try {
      return await work()
    } finally {
      // Pass the lock on directly. If it were free in between, later work could get ahead of the queue.
      const next = this.#held.get(slotId)?.shift()
      if (next) next()
      else this.#held.delete(slotId)
    }
  }

  /** Without a slot: whether any slot is locked. */
  isBusy(slotId?: string): boolean {
    return slotId === undefined ? this.#held.size > 0 : this.#held.has(slotId)
  }

  #wait(waiting: (() => void)[], limitMs: number): Promise<void> {
    return new Promise((resolve, reject) => {
      const giveUp = () => {
        waiting.splice(waiting.indexOf(start), 1)
        reject(new CenterLockError())
      }
      const cancel = Number.isFinite(limitMs) ? this.deps.clock.after(limitMs, giveUp) : undefined
      const start = () => {
        cancel?.()
        resolve()
      }
      waiting.push(start)
    })
  }
}
