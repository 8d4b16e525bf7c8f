import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import type { Clock } from '../base/clock'
import type { MarketOrders } from '../market/orders/market-orders'
import type { OrderBoard } from './order-board'

interface OrderLooksDeps {
  clock: Pick<Clock, 'now'>
  board: { readonly current: Pick<OrdersSnapshot, 'stores' | 'orders'> } & Pick<OrderBoard, 'see'>
  marketOf: (storeId: string) => Pick<MarketOrders, 'look'>
  /** Reads the whole store, and returns whether that succeeded. */
  readStore: (storeId: string) => Promise<boolean>
  readStoreLater: (storeId: string) => void
}

interface Seen {
  at: number
  /** All that is to be sent of the order was still listed so. */
  isThere: boolean
}

/** Looks at single orders before something is bought for them, because to read a whole busy store takes minutes. */
export class OrderLooks {
  /** What was found since the store was read, by store and order number. */
  readonly #seen = new Map<string, Map<string, Seen>>()

  constructor(private readonly deps: OrderLooksDeps) {}

  /** The whole store was read. */
  forget(storeId: string) {
    this.#seen.delete(storeId)
  }

  /**
   * Looks at the orders where that was last done longer ago. Returns the numbers of those that the marketplace still shows,
   * with the board as they are now. Undefined when they can't be read.
   */
  async look(
    storeId: string,
    orderNos: readonly string[],
    oldestMs: number,
  ): Promise<ReadonlySet<string> | undefined> {
    const { clock, board, marketOf, readStore, readStoreLater } = this.deps
    const isFresh = (at = 0) => clock.now() - at >= 0 && clock.now() - at < oldestMs
    const { stores, orders } = board.current
    const store = stores.find((one) => one.storeId === storeId)
    if (store?.state !== 'ok') return undefined
    if (isFresh(store.collectedAt)) return new Set(orderNos)
    const seen = this.#seen.get(storeId) ?? new Map<string, Seen>()
    this.#seen.set(storeId, seen)
    const isThere = (orderNo: string) => seen.get(orderNo)?.isThere === true
    if (orderNos.every((orderNo) => isFresh(seen.get(orderNo)?.at))) return new Set(orderNos.filter(isThere))

    const asked = new Set(orderNos)
    // What was sent or cancelled before isn't listed with the rest of its order.
    const lines = orders.filter(
      (line) => line.storeId === storeId && asked.has(line.orderNo) && line.productOrderStatus === 'PAYED',
    )
    if (lines.length === 0) return new Set()
    const look = await marketOf(storeId)
      .look?.(storeId, lines)
      .catch(() => 'failed' as const)
    if (look === 'failed') return undefined
    if (look === undefined) return (await readStore(storeId)) ? new Set(orderNos) : undefined
    // The whole store may show more.
    if (board.see(storeId, look)) readStoreLater(storeId)
    // What may be cancelled by now counts as missing.
    const clear = look.orders.filter(({ isCancelUnclear }) => !isCancelUnclear)
    const found = new Set(clear.map(({ productOrderNo }) => productOrderNo))
    const at = clock.now()
    for (const orderNo of asked) {
      const open = lines.filter((line) => line.orderNo === orderNo)
      const isWhole = open.every(({ productOrderNo }) => found.has(productOrderNo))
      seen.set(orderNo, { at, isThere: open.length > 0 && isWhole })
    }
    return new Set(orderNos.filter(isThere))
  }
}
