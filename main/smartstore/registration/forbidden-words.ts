import { HOUR } from '../../../shared/base/time'
import type { KovelaApi } from '../../account/kovela-api'
import type { Clock } from '../../base/clock'

/** The words that no product's name may contain. They change rarely. */
export class ForbiddenWords {
  #known: { at: number; words: readonly string[] } | undefined

  constructor(private readonly deps: { clock: Pick<Clock, 'now'>; api: Pick<KovelaApi, 'forbiddenWords'> }) {}

  async get(): Promise<readonly string[]> {
    const { clock, api } = this.deps
    const now = clock.now()
    if (this.#known === undefined || now - this.#known.at >= HOUR) {
      const { words } = await api.forbiddenWords()
      this.#known = { at: now, words }
    }
    return this.#known.words
  }
}
