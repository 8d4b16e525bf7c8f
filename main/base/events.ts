import { reportStray } from './errors'

export type Unsubscribe = () => void

/** The listeners of one kind of event. */
export class Emitter<Payload = void> {
  readonly #listeners = new Set<{ listener: (payload: Payload) => void }>()

  /** Each call adds a separate listener, even with the same function. */
  readonly on = (listener: (payload: Payload) => void): Unsubscribe => {
    const entry = { listener }
    this.#listeners.add(entry)
    return () => void this.#listeners.delete(entry)
  }

  /**
   * Calls the present listeners, except those that are removed meanwhile. An error in one stops neither the others
   * nor the caller.
   */
  emit(payload: Payload) {
    const present = [...this.#listeners]
    for (const entry of present) {
      if (!this.#listeners.has(entry)) continue
      try {
        entry.listener(payload)
      } catch (error) {
        reportStray(error)
      }
    }
  }

  get listeners(): number {
    return this.#listeners.size
  }
}
