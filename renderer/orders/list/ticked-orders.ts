interface Order {
  key: string
  /** Set on an order that nothing can be done with now. */
  readAt?: number
}

/** The orders that the seller has ticked. A filter that hides them unticks none, but nothing is done with them then. */
export class TickedOrders<Shown extends Order> {
  readonly #keys = new Set<string>()
  #shown: readonly Shown[] = []

  get size(): number {
    return this.#keys.size
  }

  readonly has = (key: string): boolean => this.#keys.has(key)

  tick(orders: readonly Order[], isTicked: boolean) {
    for (const { key } of orders) {
      if (isTicked) this.#keys.add(key)
      else this.#keys.delete(key)
    }
  }

  clear() {
    this.#keys.clear()
  }

  /** Those in the list: what the seller can't see is left alone. */
  chosen(): Shown[] {
    return this.#shown.filter(({ key, readAt }) => readAt === undefined && this.#keys.has(key))
  }

  /** Takes the list as it is now. `isNews`: it has changed by itself, so what is missing has left it. */
  follow(shown: readonly Shown[], all: readonly Order[], isNews: boolean) {
    const before = this.#shown
    this.#shown = shown
    if (this.#keys.size === 0) return
    const workable = new Set(all.filter(({ readAt }) => readAt === undefined).map(({ key }) => key))
    for (const key of this.#keys) if (!workable.has(key)) this.#keys.delete(key)
    if (!isNews) return
    // What they were ticked for is done. The tick must not count for what comes next.
    const left = new Set(shown.map(({ key }) => key))
    this.tick(
      before.filter(({ key }) => !left.has(key)),
      false,
    )
  }
}
