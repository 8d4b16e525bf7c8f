import type { Clock } from './clock'
import type { Unsubscribe } from './events'

/** Runs work at once, but not again within this time: whatever asks for it meanwhile is served together afterwards. */
export class Spaced {
  #isWanted = false
  #waiting: Unsubscribe | undefined

  constructor(
    private readonly deps: { clock: Pick<Clock, 'after'>; milliseconds: number; work: () => void },
  ) {}

  readonly run = () => {
    this.#isWanted = true
    if (this.#waiting === undefined) this.#run()
  }

  /** Nothing runs any more. */
  readonly stop = () => {
    this.#waiting?.()
    this.#waiting = () => {}
  }

  #run() {
    const { clock, milliseconds, work } = this.deps
    this.#isWanted = false
    this.#waiting = clock.after(milliseconds, () => {
      this.#waiting = undefined
      if (this.#isWanted) this.#run()
    })
    work()
  }
}
