import { SECOND } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'

interface Check<Answer> {
  answer: Promise<Answer>
  /** Undefined while it is being asked for. */
  answeredAt?: number
}

const LIFE_MS = 30 * SECOND

/** Shares the answers about each account for a while, so that not every screen and every work asks again. */
export class RecentChecks<Answer> {
  readonly #checks = new Map<string, Check<Answer>>()

  constructor(private readonly deps: { clock: Pick<Clock, 'now'> }) {}

  /**
   * Returns the present answer unless it is older than half a minute or the given time, also one that is under way.
   * Otherwise asks. A failure is not kept.
   */
  get(slotId: string, ask: () => Promise<Answer>, maxAgeMs = LIFE_MS): Promise<Answer> {
    const present = this.#checks.get(slotId)
    if (present !== undefined && this.#isYoung(present, maxAgeMs)) return present.answer
    const check: Check<Answer> = { answer: ask() }
    this.#checks.set(slotId, check)
    void this.#settle(slotId, check)
    return check.answer
  }

  /** Call it when the answer may have changed. One that is under way still reaches those who wait for it. */
  forget(slotId: string) {
    this.#checks.delete(slotId)
  }

  #isYoung({ answeredAt }: Check<Answer>, maxAgeMs: number): boolean {
    if (answeredAt === undefined) return true
    const age = this.deps.clock.now() - answeredAt
    // A negative age means that the clock was set back.
    return age >= 0 && age < maxAgeMs
  }

  async #settle(slotId: string, check: Check<Answer>) {
    try {
      await check.answer
      check.answeredAt = this.deps.clock.now()
    } catch {
      // A newer one may have taken its place.
      if (this.#checks.get(slotId) === check) this.#checks.delete(slotId)
    }
  }
}
