interface Order {
  key: string
}

/** The part of the list that is scrolled into view. */
interface View<Shown> {
  inView: () => readonly Shown[]
  isScrolled: () => boolean
}

/** Where the keys stand in the list. When that order is done and leaves it, they go on from the one that took its place. */
export class OrderCursor<Shown extends Order> {
  #key?: string
  #successor?: string
  #isAside = false
  #shown: readonly Shown[] = []
  #all: readonly Shown[] = []

  get key(): string | undefined {
    return this.#key
  }

  get order(): Shown | undefined {
    const isHere = ({ key }: Shown) => key === this.#key
    return this.#shown.find(isHere) ?? (this.#isAside ? this.#all.find(isHere) : undefined)
  }

  /** `isAside`: the list need not hold the order. */
  moveTo({ key }: Shown, isAside = false) {
    this.#key = key
    this.#isAside = isAside
  }

  clear() {
    this.#key = this.#successor = undefined
  }

  /** Takes the list as it is now. `isNews`: it has changed by itself, so what is missing has left it. */
  follow(shown: readonly Shown[], all: readonly Shown[], isNews: boolean) {
    const before = this.#shown
    this.#shown = shown
    this.#all = all
    if (this.#key === undefined || this.order !== undefined) return
    const left = new Set(shown.map(({ key }) => key))
    const place = before.findIndex(({ key }) => key === this.#key)
    this.#successor = isNews ? before.slice(place + 1).find(({ key }) => left.has(key))?.key : undefined
    this.#key = undefined
  }

  /** The order below or above. Where the keys stand out of view, they go on with what can be seen. */
  neighbour(step: 1 | -1, { inView, isScrolled }: View<Shown>): Shown | undefined {
    const start = this.#key ?? this.#successor
    const place = this.#shown.findIndex(({ key }) => key === start)
    const seen = inView()
    if (seen.some(({ key }) => key === start)) {
      const next = this.#key === undefined && step === 1 ? place : place + step
      return this.#shown[next] ?? this.#shown[place]
    }
    if (step === 1) return seen[0]
    return place < 0 && !isScrolled() ? this.#shown.at(-1) : seen.at(-1)
  }
}
