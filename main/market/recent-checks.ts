import { SECOND } from '../../shared/base/time'
import type { Clock } from '../base/clock'

interface Check<Answer> {
  answer: Promise<Answer>
  /** Infinite while it is being asked for. */
  expiresAt: number
}

const LIFE_MS = 30 * SECOND

/** Shares the answers about each account for half a minute, so that not every screen and every work asks again. */
export class RecentChecks<Answer> {
  readonly #checks = new Map<string, Check<Answer>>()

  constructor(private readonly deps: { clock: Pick<Clock, 'now'> }) {}

  /** Returns the present answer, also one that is under way, or asks. A failure is not kept. */
  get(slotId: string, ask: () => Promise<Answer>): Promise<Answer> {
    const { clock } = this.deps
    const left = (this.#checks.get(slotId)?.expiresAt ?? 0) - clock.now()
    // More time left than an answer ever gets means that the clock was set back.
    const isYoung = left === Number.POSITIVE_INFINITY || (left > 0 && left <= LIFE_MS)
    const present = isYoung ? this.#checks.get(slotId) : undefined
    if (present) return present.answer
    const check: Check<Answer> = { answer: ask(), expiresAt: Number.POSITIVE_INFINITY }
    this.#checks.set(slotId, check)
    void this.#settle(slotId, check)
    return check.answer
  }

  /** Call it when the answer may have changed. One that is under way still reaches those who wait for it. */
  forget(slotId: string) {
    this.#checks.delete(slotId)
  }

  async #settle(slotId: string, check: Check<Answer>) {
    try {
      await check.answer
      check.expiresAt = this.deps.clock.now() + LIFE_MS
    } catch {
      // A newer one may have taken its place.
      if (this.#checks.get(slotId) === check) this.#checks.delete(slotId)
    }
  }
}
