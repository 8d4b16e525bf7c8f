import { shouldPropagate } from '../../../shared/products/prepare/outage'
import { CodedError } from '../../base/errors'
import { OcRequestError } from '../../ownerclan/request-error'

/** Ends a run when a service that all products need is down. The first such failure counts. */
export class StopLatch {
  #reason: Error | undefined

  get reason(): Error | undefined {
    return this.#reason
  }

  /** The supplier lets us read nothing now, or the marketplace takes nothing. That is no fault of the products. */
  get isBlameless(): boolean {
    return this.#reason instanceof BlamelessStop
  }

  /** The marketplace refuses all products of the shop. */
  refuse(reason: string) {
    this.#reason ??= new BlamelessStop('SHOP_REFUSED', reason, { cls: 'business' })
  }

  /** Returns the reason why the run ends, if it does. */
  heed(error: unknown): Error | undefined {
    this.#reason ??= reasonIn(error)
    return this.#reason
  }

  check() {
    if (this.#reason) throw this.#reason
  }

  /** Lets the work fail as soon as the run is to end. */
  guard<Args extends unknown[], Result>(work: (...args: Args) => Promise<Result>) {
    return async (...args: Args): Promise<Result> => {
      this.check()
      try {
        return await work(...args)
      } catch (error) {
        this.heed(error)
        throw error
      } finally {
        this.check()
      }
    }
  }
}

class BlamelessStop extends CodedError {}

function reasonIn(error: unknown): Error | undefined {
  if (error instanceof OcRequestError && error.rateLimited) {
    const message = '오너클랜 요청이 많아 준비를 멈췄습니다 — 잠시 후 다시 시도합니다'
    return new BlamelessStop('OWNERCLAN_RATE_LIMITED', message, { cls: 'upstream', cause: error })
  }
  if (error instanceof OcRequestError && error.accessDenied) {
    return new BlamelessStop('OWNERCLAN_ACCESS_DENIED', error.message, { cls: 'auth', cause: error })
  }
  return error instanceof Error && shouldPropagate(error) ? error : undefined
}
