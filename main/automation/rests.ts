import { MINUTE } from '../../shared/base/time'
import type { Clock } from '../base/clock'

export const REST = 10 * MINUTE

/**
 * What has just failed and is to be left alone for a while. A failure at a marketplace has its orders collected again,
 * and that starts the automations: without a rest they would try and fail without end.
 */
export class Rests {
  readonly #begun = new Map<string, { at: number; ms: number }>()

  constructor(private readonly clock: Pick<Clock, 'now'>) {}

  /**
   * After each of its `failures` it rests twice as long, up to 80 minutes: a service may be down for hours, and after the
   * last attempt a person has to do the work.
   */
  begin(key: string, failures = 1) {
    this.#begun.set(key, { at: this.clock.now(), ms: REST * 2 ** Math.min(failures - 1, 3) })
  }

  has(key: string): boolean {
    const { at, ms } = this.#begun.get(key) ?? { at: -Infinity, ms: 0 }
    // The clock may have been set back.
    return Math.abs(this.clock.now() - at) < ms
  }
}
