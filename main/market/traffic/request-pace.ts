import { MINUTE } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import { reportStray } from '../../base/errors'
import { between } from './jitter'
import type { PaceLimit } from './market-limits'

/** Keeps requests to one marketplace apart, so that it never gets a burst. */
export class RequestPace {
  #queue: Promise<void> = Promise.resolve()
  #last = Number.NEGATIVE_INFINITY
  /** The times of the last minute's requests, the oldest first. */
  #sent: number[] = []

  constructor(private readonly deps: { clock: Clock; random: () => number; limit: () => PaceLimit }) {}

  /** Resolves when the next request may be sent. Callers are served in order. */
  turn(): Promise<void> {
    const turn = this.#queue.then(() => this.#wait())
    this.#queue = turn.catch(reportStray)
    return turn
  }

  /** Call it when a script in a page has ended: its last request was sent at about this time. */
  markSent() {
    this.#last = Math.max(this.#last, this.deps.clock.now())
  }

  async #wait() {
    const { clock, random, limit } = this.deps
    const { gapMs, perMinute } = limit()
    const now = clock.now()
    // If the clock was set back, a time in the future would block all requests until then.
    this.#last = Math.min(this.#last, now)
    this.#sent = this.#sent.filter((time) => time > now - MINUTE).map((time) => Math.min(time, now))
    const full = this.#sent.at(-perMinute)
    const earliest = Math.max(this.#last + between(gapMs, random), full === undefined ? 0 : full + MINUTE)
    if (earliest > now) await clock.sleep(earliest - now)
    this.#last = clock.now()
    this.#sent.push(this.#last)
  }
}
