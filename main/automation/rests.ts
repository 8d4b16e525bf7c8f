import { MINUTE } from '../../shared/base/time'
import type { Clock } from '../base/clock'

export const REST = 10 * MINUTE

/**
 * What has just failed and is to be left alone for a while. A failure at a marketplace has its orders collected again,
 * and that starts the automations: without a rest they would try and fail without end.
 */
export class Rests {
  readonly #since = new Map<string, number>()

  constructor(private readonly clock: Pick<Clock, 'now'>) {}

  begin(key: string) {
    this.#since.set(key, this.clock.now())
  }

  has(key: string): boolean {
    // The clock may have been set back.
    return Math.abs(this.clock.now() - (this.#since.get(key) ?? -Infinity)) < REST
  }
}
