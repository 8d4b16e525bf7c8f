import { AsyncLocalStorage } from 'node:async_hooks'

/** One for all contexts: Node does some work for each storage whenever anything asynchronous begins. */
const storage = new AsyncLocalStorage<ReadonlyMap<object, unknown>>()

/** A value for one call and everything that it starts: awaited work, timers, callbacks. */
export class CallContext<Value> {
  get(): Value | undefined {
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- only `run` below writes it
    return storage.getStore()?.get(this) as Value | undefined
  }

  run<Result>(value: Value, work: () => Result): Result {
    return this.#with(value, work)
  }

  /** Runs work outside the surrounding call, so that `get` returns undefined in it. */
  leave<Result>(work: () => Result): Result {
    return this.#with(undefined, work)
  }

  #with<Result>(value: Value | undefined, work: () => Result): Result {
    return storage.run(new Map(storage.getStore()).set(this, value), work)
  }
}
