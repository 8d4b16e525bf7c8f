import { AsyncLocalStorage } from 'node:async_hooks'

/** A value that belongs to one call and to all that it starts: awaited work, timers, callbacks. */
export class CallContext<Value> {
  readonly #storage = new AsyncLocalStorage<Value | undefined>()

  get(): Value | undefined {
    return this.#storage.getStore()
  }

  run<Result>(value: Value, work: () => Result): Result {
    return this.#storage.run(value, work)
  }

  /** Runs work that lives on its own: nothing of the surrounding call reaches it. */
  leave<Result>(work: () => Result): Result {
    return this.#storage.run(undefined, work)
  }
}
