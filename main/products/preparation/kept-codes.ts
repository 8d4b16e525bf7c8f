import type { LeftOutProduct } from '../../../shared/products/registration-record'
import { CodeQueue } from './code-queue'

/** The codes that a person has named for a store and that are not registered yet. Filling the store goes on with them. */
export class KeptCodes {
  constructor(private readonly deps: ConstructorParameters<typeof CodeQueue>[0]) {}

  readonly get = (storeId: string): string[] => this.#queueOf(storeId).productIds

  readonly keep = (storeId: string, productIds: readonly string[]) =>
    this.#queueOf(storeId).ask(productIds, true)

  /** Keeps them for another try, if they have one. */
  readonly fail = (storeId: string, products: readonly LeftOutProduct[]) => {
    const queue = this.#queueOf(storeId)
    queue.attempt(products.map(({ productId }) => productId))
    for (const { productId, reason } of products) queue.fail(productId, new Error(reason))
  }

  readonly drop = (storeId: string, productIds: readonly string[]) =>
    this.#queueOf(storeId).remove(productIds)

  #queueOf(storeId: string): CodeQueue {
    return new CodeQueue(this.deps, storeId)
  }
}
