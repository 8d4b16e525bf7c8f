import { isRecord } from '../../../shared/base/checks'
import { DAY, MINUTE } from '../../../shared/base/time'
import { LOOKBACK_DAYS } from '../../../shared/orders/snapshot'
import {
  historyComplete,
  historyWindows,
  mergeSoldWindow,
  resumableHistory,
  type SoldHistory,
  type TimeWindow,
} from '../../../shared/products/keeping/sold-history'
import type { Clock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import { moveAside, readState, stateFileOf, writeState } from '../../base/state-file'
import type { DeletePort, SoldOrder } from '../../market/products/deletion'

export type KnownSales = Pick<SoldHistory, 'products' | 'coveredFrom'>

/** Collections of orders are never newer than this anyway. */
const CLOCK_TOLERANCE_MS = 10 * MINUTE

interface SalesHistoryDeps {
  clock: Pick<Clock, 'now'>
  folder: string
  /** The latest time that the backend has told; 0 when it has told none. */
  backendTime: () => number
  /** When the orders were made that stand on the store's board. */
  ordered: (storeId: string) => readonly number[]
}

/** Remembers what each store has sold, so that two years of orders are read only once. */
export class SalesHistory {
  constructor(private readonly deps: SalesHistoryDeps) {}

  /**
   * Returns the sales up to now, or undefined when more is left to read: a busy store's first reading takes minutes, for
   * which its orders must not wait. Call it in a step of the store's center, and again in another one. Rejects when the
   * sales are not known completely: nothing may be deleted then.
   */
  async refresh(
    storeId: string,
    port: Pick<DeletePort, 'orders'>,
    accountId: string,
  ): Promise<KnownSales | undefined> {
    const startedAt = this.deps.clock.now()
    if (port.orders === undefined) {
      // The rows tell what has sold until today, by this computer's clock.
      if (this.deps.backendTime() > startedAt + CLOCK_TOLERANCE_MS) {
        throw new Error('컴퓨터 시각이 늦어 판매 여부를 확인하지 못했습니다. 시각을 맞춘 뒤 다시 시도하세요.')
      }
      return { products: new Map(), coveredFrom: startedAt - LOOKBACK_DAYS * DAY }
    }
    const file = stateFileOf(this.deps.folder, storeId)
    let history = resumableHistory(this.#load(file), accountId, startedAt)
    for (const window of historyWindows(history, startedAt)) {
      const orders = await port.orders(window)
      this.#refuseShort(storeId, window, orders)
      history = mergeSoldWindow(history, { ...window, accountId, startedAt, orders })
      // What can't be written is read again next time, so the rest is read at once.
      if (this.#save(file, history) && window.to < startedAt) return undefined
    }
    if (history === undefined || !historyComplete(history, accountId, startedAt)) {
      throw new Error('판매 이력을 끝까지 확인하지 못해 삭제하지 않았습니다.')
    }
    return history
  }

  /** A busy center also answers with an empty list. Remembered as read, it would prove for two years that nothing has sold. */
  #refuseShort(storeId: string, { from, to }: TimeWindow, orders: readonly SoldOrder[]) {
    const listed = new Set(orders.map(({ orderedAt }) => orderedAt))
    // Before the last window ends, a buyer may have ordered in one and paid in the next.
    const isLast = to > this.deps.clock.now()
    const isMissing = (at: number) => at >= from && !listed.has(at)
    if (!isLast || !this.deps.ordered(storeId).some(isMissing)) return
    const message =
      '센터가 최근 주문을 모두 보여주지 않아 상품을 삭제하지 않았습니다. 잠시 후 다시 시도하세요.'
    throw new CodedError('ORDERS_UNKNOWN', message, { cls: 'upstream' })
  }

  #load(file: string): SoldHistory | undefined {
    const reading = readState(file, historyIn)
    if (reading.state === 'unreadable') {
      throw new Error('판매 이력 파일을 읽지 못했습니다.', { cause: reading.error })
    }
    if (reading.state === 'damaged') moveAside(file, this.deps.clock.now())
    return reading.state === 'read' ? reading.content : undefined
  }

  /** Returns whether that succeeded. */
  #save(file: string, history: SoldHistory): boolean {
    try {
      writeState(file, { version: 1, ...history, products: Object.fromEntries(history.products) })
      return true
    } catch {
      return false
    }
  }
}

/** One bad entry makes the whole file worthless: nobody knows what else is missing. */
function historyIn(json: unknown): SoldHistory {
  const { version, accountId, coveredFrom, coveredTo, products } = isRecord(json) ? json : {}
  const isTime = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
  if (version !== 1 || typeof accountId !== 'string' || !isTime(coveredFrom) || !isTime(coveredTo)) {
    throw new Error('not a sales history')
  }
  if (!isRecord(products)) throw new Error('not a list of products')
  const entries = Object.entries(products).map(([number, soldAt]): [string, number] => {
    if (!/^\d+$/.test(number) || typeof soldAt !== 'number') throw new Error('not a product')
    return [number, soldAt]
  })
  return { accountId, coveredFrom, coveredTo, products: new Map(entries) }
}
