import { isRecord } from '../../../shared/base/checks'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import { isItemKey } from '../../../shared/products/seller-code'
import type { Clock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import { moveAside, readState, stateFileOf, writeState } from '../../base/state-file'
import { diag } from '../../diagnostics/diag'

export interface StoreListsPlace {
  /** Keeps a file for each store. */
  folder: string
  clock: Pick<Clock, 'now'>
}

interface StoreListsOptions<Item> extends StoreListsPlace {
  isItem: (value: unknown) => value is Item
  /**
   * Said in the log when a file was damaged. It is moved aside, and the list begins anew. With `fails` this reading throws
   * the message, so that nothing goes on without the list unnoticed.
   */
  damaged: Pick<DiagLogInput, 'area' | 'code' | 'message'> & { operation?: string; fails?: true }
}

/** A list for each store that outlives the application, such as products that are to be completed. */
export class StoreLists<Item> {
  constructor(private readonly options: StoreListsOptions<Item>) {}

  /** Throws when the file cannot be read now. */
  read(storeId: string): Item[] {
    const { folder, clock, isItem, damaged } = this.options
    const file = stateFileOf(folder, storeId)
    const reading = readState(file, (json) => {
      if (!Array.isArray(json) || !json.every(isItem)) throw new Error('no such list')
      return json
    })
    if (reading.state === 'unreadable') throw reading.error
    if (reading.state === 'damaged') {
      const { fails, ...entry } = damaged
      moveAside(file, clock.now())
      diag.log({ level: 'warn', operation: 'product-register', storeId, ...entry })
      if (fails) throw new CodedError(entry.code, entry.message)
    }
    return reading.state === 'read' ? reading.content : []
  }

  /** It is on the disk when this returns. */
  save(storeId: string, items: readonly Item[]) {
    writeState(stateFileOf(this.options.folder, storeId), items, { flush: true })
  }
}

/** Whether it is a product of the supplier that was sent to a marketplace, where nobody has seen it yet. */
export const isSentProduct = (value: unknown): value is Record<string, unknown> =>
  isRecord(value) &&
  typeof value.productId === 'string' &&
  isItemKey(value.productId) &&
  Number.isFinite(value.sentAt)
