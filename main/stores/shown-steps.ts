import type { Clock } from '../base/clock'
import { type KeptState, keepState, type StateFile } from '../base/state-file'

interface ShownStepsDeps {
  clock: Pick<Clock, 'now' | 'after'>
  /** `shown-steps.json` */
  file: StateFile
}

/** The open set-up steps that the seller has seen. The page opens its list only for others, also in its next window. */
export class ShownSteps {
  #shown: string[] = []
  readonly #kept: KeptState

  constructor(deps: ShownStepsDeps) {
    this.#kept = keepState<string[]>({
      ...deps,
      parse(json) {
        if (!Array.isArray(json)) throw new Error('Not a list of steps')
        return json.filter((step) => typeof step === 'string')
      },
      take: (saved) => (this.#shown = [...new Set([...this.#shown, ...saved])]),
      content: () => this.#shown,
      forget: () => (this.#shown = []),
    })
  }

  readonly get = (): string[] => this.#shown

  readonly keep = (steps: string[]): void => {
    this.#shown = steps
    this.#kept.trySave()
  }
}
