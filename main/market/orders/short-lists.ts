import { MINUTE } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import { GONE_AFTER } from '../roll-call'

/** Until then the store's orders wait for an empty list. */
const BELIEVED_AFTER = 30 * MINUTE

/** A list is empty although the marketplace has counted rows for it. */
export class EmptyListError extends CodedError {
  constructor(message: string) {
    super('EMPTY_LIST', message, { cls: 'upstream' })
  }
}

/**
 * Lists that are shorter than their count lack what a busy marketplace has left out, and prove nothing. But some always
 * count what they never show. Those must do after some hours, or the store would wait for ever.
 */
export class ShortLists {
  /** Since when the lists of each store have been short. */
  readonly #since = new Map<string, number>()

  constructor(private readonly clock: Pick<Clock, 'now'>) {}

  /** Returns whether what was read may be taken for all. */
  mayDo(storeId: string, isWhole: boolean): boolean {
    if (isWhole) this.#since.delete(storeId)
    else if (!this.#since.has(storeId)) this.#since.set(storeId, this.clock.now())
    return isWhole || this.#areShortFor(storeId, GONE_AFTER)
  }

  /** `read` fails with an `EmptyListError` for a list that lacks all its rows, unless it `mayBeEmpty`. */
  async reading<Reading extends { isWhole: boolean }>(
    storeId: string,
    read: (mayBeEmpty: boolean) => Promise<Reading>,
  ): Promise<Reading> {
    try {
      const reading = await read(this.#areShortFor(storeId, BELIEVED_AFTER))
      return { ...reading, isWhole: this.mayDo(storeId, reading.isWhole) }
    } catch (error) {
      if (error instanceof EmptyListError) this.mayDo(storeId, false)
      throw error
    }
  }

  forget(storeId: string) {
    this.#since.delete(storeId)
  }

  #areShortFor(storeId: string, ms: number): boolean {
    const since = this.#since.get(storeId)
    return since !== undefined && this.clock.now() - since >= ms
  }
}
