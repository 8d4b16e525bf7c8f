import type { Unsubscribe } from './shell'

/** All who want to hear of one kind of event. One that throws keeps no other from hearing, and harms no caller. */
export class Listeners<Arguments extends unknown[] = []> {
  #listeners = new Set<(...values: Arguments) => void>()

  get size(): number {
    return this.#listeners.size
  }

  /** `first` puts it ahead of all others. */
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
