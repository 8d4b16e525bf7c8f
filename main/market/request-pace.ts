import { MINUTE } from '../../shared/base/time'
import type { Clock } from '../base/clock'
import { reportStray } from '../base/errors'
import { between } from './jitter'
import type { PaceLimit } from './market-limits'

/** Waits between the requests to one marketplace, so that it never sees a burst. */
export class RequestPace {
  #queue: Promise<void> = Promise.resolve()
  #last = Number.NEGATIVE_INFINITY
  /** When the requests of the last minute went out, the oldest first. */
  #sent: number[] = []

  constructor(private readonly deps: { clock: Clock; random: () => number; limit: () => PaceLimit }) {}

  /** Resolves when the next request may be sent, in the order of the calls. */
  turn(): Promise<void> {
    const turn = this.#queue.then(() => this.#wait())
    this.#queue = turn.catch(reportStray)
    return turn
  }

  /** A script in a page has just sent the latest request of its own. */
  markSent() {
    this.#last = Math.max(this.#last, this.deps.clock.now())
  }

  async #wait() {
    const { clock, random, limit } = this.deps
    const { gapMs, perMinute } = limit()
    const now = clock.now()
    // After the clock was set back, what lies in the future would hold up everything until then.
    this.#last = Math.min(this.#last, now)
    this.#sent = this.#sent.filter((time) => time > now - MINUTE).map((time) => Math.min(time, now))
    const full = this.#sent.at(-perMinute)
    const earliest = Math.max(this.#last + between(gapMs, random), full === undefined ? 0 : full + MINUTE)
    if (earliest > now) await clock.sleep(earliest - now)
    this.#last = clock.now()
    this.#sent.push(this.#last)
  }
}
