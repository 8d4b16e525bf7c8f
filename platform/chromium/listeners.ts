import type { Unsubscribe } from '../shell'

/** One that throws keeps no other from hearing, and never reaches the connection that brought the news. */
export class Listeners<Arguments extends unknown[] = []> {
  readonly #listeners = new Set<(...values: Arguments) => void>()

  get size(): number {
    return this.#listeners.size
  }

  add(listener: (...values: Arguments) => void): Unsubscribe {
    const own = (...values: Arguments) => listener(...values)
    this.#listeners.add(own)
    return () => void this.#listeners.delete(own)
  }

  call(...values: Arguments): void {
    for (const listener of this.#listeners) {
      try {
        listener(...values)
      } catch (error) {
        console.error('A listener failed.', error)
      }
    }
  }
}
