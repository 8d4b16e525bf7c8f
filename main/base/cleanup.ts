import { reportStray } from './errors'

/**
 * Collects what must be stopped together with a service. Add each timer's or listener's end in the statement that
 * starts it.
 */
export class Cleanup {
  #ends: (() => void)[] | undefined = []

  /** After `run` the ends are called at once, because a timer that starts late must not outlive its service. */
  add(...ends: (() => void)[]) {
    if (this.#ends === undefined) ends.forEach(end)
    else this.#ends.push(...ends)
  }

  /** Calls each end once, the latest first. An error in one does not stop the others. */
  run() {
    const ends = this.#ends ?? []
    this.#ends = undefined
    ends.toReversed().forEach(end)
  }

  get done(): boolean {
    return this.#ends === undefined
  }
}

function end(work: () => void) {
  try {
    work()
  } catch (error) {
    reportStray(error)
  }
}
