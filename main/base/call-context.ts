import { AsyncLocalStorage } from 'node:async_hooks'

/** A value for one call and everything that it starts: awaited work, timers, callbacks. */
export class CallContext<Value> {
  readonly #storage = new AsyncLocalStorage<Value | undefined>()

  get(): Value | undefined {
    return this.#storage.getStore()
  }

  run<Result>(value: Value, work: () => Result): Result {
    return this.#storage.run(value, work)
  }

  /** Runs work outside the surrounding call, so that `get` returns undefined in it. */
  leave<Result>(work: () => Result): Result {
    return this.#storage.run(undefined, work)
  }
}
