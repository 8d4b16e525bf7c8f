import { reportStray } from './errors'

/** Collects the ends of what a service starts, each in the statement that starts it. */
export class Cleanup {
  #ends: (() => void)[] | undefined = []

  /** What comes after the clean-up has run ends at once: a late start must not outlive its service. */
  add(...ends: (() => void)[]) {
    if (this.#ends === undefined) ends.forEach(end)
    else this.#ends.push(...ends)
  }

  /** Runs the ends once, the latest first; one that throws does not keep the others from running. */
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
