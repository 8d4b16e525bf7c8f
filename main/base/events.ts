import { reportStray } from './errors'

export type Unsubscribe = () => void

/** One kind of event. */
export class Emitter<Payload = void> {
  readonly #listeners = new Set<{ listener: (payload: Payload) => void }>()

  /** Every call adds a listener of its own, also with the same function. */
  readonly on = (listener: (payload: Payload) => void): Unsubscribe => {
    const entry = { listener }
    this.#listeners.add(entry)
    return () => void this.#listeners.delete(entry)
  }

  /** Tells all who listened when it began and still do. A listener that throws harms neither them nor the caller. */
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
