import type { Unsubscribe } from './shell'

/** The listeners of one kind of event. An error in one is logged and stops neither the others nor the caller. */
export class Listeners<Arguments extends unknown[] = []> {
  #listeners = new Set<(...values: Arguments) => void>()

  get size(): number {
    return this.#listeners.size
  }

  /** `first` puts it in front of all others. */
  add(listener: (...values: Arguments) => void, first = false): Unsubscribe {
    const own = (...values: Arguments) => listener(...values)
    this.#listeners = new Set(first ? [own, ...this.#listeners] : [...this.#listeners, own])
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
