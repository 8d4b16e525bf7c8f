/** Random numbers that are the same on every start, so that a demo or a test can be repeated. */
export class Dice {
  #state: number

  constructor(seed: number) {
    this.#state = seed
  }

  /** From 0 up to but not including 1, like `Math.random`. */
  roll() {
    this.#state = (this.#state * 48_271) % 2_147_483_647
    return this.#state / 2_147_483_647
  }

  /** A whole number, both ends included. */
  whole(least: number, most: number) {
    return Math.floor(least + this.roll() * (most + 1 - least))
  }

  pick<Value>(list: readonly Value[]): Value {
    const value = list[this.whole(0, list.length - 1)]
    if (value === undefined) throw new Error('nothing to pick from')
    return value
  }
}
