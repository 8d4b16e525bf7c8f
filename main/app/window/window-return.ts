import { MINUTE, SECOND } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import { reportStray } from '../../base/errors'

/** Before each new try. All later ones wait as long as the last of these. */
const PAUSES = [0, 2 * SECOND, 10 * SECOND, 30 * SECOND, MINUTE, 5 * MINUTE]
/** After so long without a failure the next one is the first again. */
const STEADY = 15 * MINUTE

interface WindowReturnDeps {
  clock: Pick<Clock, 'now' | 'after'>
  /** Tells the person why there is no window. Resolves when they have read it. */
  tell: () => Promise<unknown>
}

/** Decides when the main window, or its page, is brought back. When that keeps failing, the person is told once. */
export class WindowReturn {
  #failures = 0
  #lastAt = 0
  #cancel = () => {}
  #isStopped = false
  #isTelling = false

  constructor(private readonly deps: WindowReturnDeps) {}

  /** Call it after each failure, also of the last try. */
  again(work: () => Promise<unknown>) {
    if (this.#isStopped) return
    const { clock } = this.deps
    const now = clock.now()
    // The clock may have been set back.
    if (Math.abs(now - this.#lastAt) > STEADY) this.#failures = 0
    this.#lastAt = now
    const pause = PAUSES[this.#failures] ?? PAUSES.at(-1) ?? 0
    this.#failures++
    if (this.#failures === PAUSES.length) this.tell()
    this.#cancel()
    // A failure has been logged, and leads here again.
    this.#cancel = clock.after(pause, () => void work().catch(() => {}))
  }

  readonly tell = () => {
    if (this.#isTelling) return
    this.#isTelling = true
    const told = () => void (this.#isTelling = false)
    this.deps.tell().catch(reportStray).finally(told)
  }

  stop() {
    this.#isStopped = true
    this.#cancel()
  }
}
