import { SECOND } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import type { ProductOperations } from '../../market/product-operations'

const POLL_MS = SECOND / 2

interface ProductHoldDeps {
  clock: Pick<Clock, 'sleep'>
  productOperations: ProductOperations
}

/** Reserves a store's products for a registration, which can lend them to other work while it waits. */
export class ProductHold {
  #end: (() => void) | undefined

  constructor(
    private readonly storeId: string,
    private readonly deps: ProductHoldDeps,
  ) {}

  /** Throws when something else works on them. */
  take() {
    this.#end ??= this.deps.productOperations.beginCenterProductOperation(this.storeId, 'register')
  }

  /** The same, but waits for the change of one product that is under way. */
  async takeInTurn() {
    this.#end ??= await this.deps.productOperations.beginInTurn(this.storeId, 'register')
  }

  release() {
    this.#end?.()
    this.#end = undefined
  }

  /**
   * Resolves when the pause is over and the products are back, however long other work keeps them. Meanwhile `mayGoOn` is
   * asked, which may reject. To whatever a person starts the store counts as registering all the time.
   */
  async lend(pause: () => Promise<void>, mayGoOn: () => Promise<void>) {
    const { storeId } = this
    const { clock, productOperations } = this.deps
    if (this.#end === undefined) {
      await pause()
      return
    }
    this.release()
    productOperations.markCenterRegisterGap(storeId, true)
    try {
      await pause()
      let goOn = await productOperations.pauseChanges(storeId)
      while (productOperations.centerProductOperation(storeId) !== undefined) {
        goOn()
        await clock.sleep(POLL_MS)
        await mayGoOn()
        goOn = await productOperations.pauseChanges(storeId)
      }
      this.take()
      goOn()
    } finally {
      productOperations.markCenterRegisterGap(storeId, false)
    }
  }
}
