/** After so many failures in a row that say nothing about their rows, a service has broken down, and fails all others. */
export const DOWN_AFTER = 2
/** Products are refused for reasons of their own, but hardly so many in a row. */
export const MOST_REFUSED = 5

/**
 * Tells a service that has broken down from one that only does so over a single row, which must not hold up the others.
 * Who needs another number than the usual one says why.
 */
export class Outage {
  #inARow = 0

  constructor(private readonly after = DOWN_AFTER) {}

  get isOn(): boolean {
    return this.#inARow >= this.after
  }

  /** Call it after each row. Returns whether the others would fail, too. */
  seen(hasFailed: boolean): boolean {
    this.#inARow = hasFailed ? this.#inARow + 1 : 0
    return this.isOn
  }
}
