import { messageOf } from '../../base/errors'
import { logRecurring } from './recurring-work'

/** Works off the orders that a collection has found. It guards itself against a second run. */
interface OrderAutomation {
  run(): Promise<void>
  /** What the log says when a run fails. */
  failure: { operation: string; code: string; message: string }
}

/**
 * Runs the automations after each collection of orders, on the computer that does the automatic work. One runs after
 * the other in the order in which they were added: first what must not be bought, then what must, then what has been
 * sent.
 */
export class AfterCollection {
  readonly #automations: OrderAutomation[] = []
  #runs = 0
  #isWanted = false

  constructor(
    private readonly deps: {
      automationOwner: () => boolean
      /** Asks the backend who does the automatic work. Never rejects. */
      heartbeat: () => Promise<unknown>
    },
  ) {}

  readonly add = (...automations: OrderAutomation[]) => void this.#automations.push(...automations)

  /** Also between two requests, such as a cancellation at the supplier and the one on the marketplace. */
  readonly isRunning = (): boolean => this.#runs > 0

  /** An automation has not got through its work: all run once more, as soon as the others have had their turn. */
  readonly again = () => void (this.#isWanted = true)

  /**
   * Never rejects. A failed automation does not keep the next one from running. One that is at work already doesn't see what
   * a later collection has found, so all run once more when the last run has ended.
   */
  readonly run = async () => {
    if (this.#runs > 0) this.#isWanted = true
    this.#runs++
    try {
      await this.#runAll()
      while (this.#isWanted && this.#runs === 1) {
        this.#isWanted = false
        await this.#runAll()
      }
    } finally {
      this.#runs--
    }
  }

  async #runAll() {
    const { automationOwner, heartbeat } = this.deps
    for (const automation of this.#automations) {
      if (!automationOwner()) return
      // Another computer may have taken the work over since the last heartbeat, and both would buy the same goods.
      await heartbeat()
      if (!automationOwner()) return
      try {
        await automation.run()
      } catch (error) {
        const { failure } = automation
        const message = `${failure.message}: ${messageOf(error).slice(0, 160)}`
        logRecurring(error, { area: 'ownerclan', ...failure, message })
      }
    }
  }
}
