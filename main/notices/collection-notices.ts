import type { OrderLine } from '../../shared/orders/order-line'
import { isOcMissing, lineKey, orderKey } from '../../shared/orders/order-view'
import { isComingBack } from '../../shared/orders/shipped'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import type { OwnerclanInfo } from '../../shared/ownerclan/match-record'
import type { PopupNotice } from './system-notifications'

type Orders = Pick<OrdersSnapshot, 'stores' | 'orders'>

const isCertain = (info: OwnerclanInfo | undefined) => info?.state !== 'error' && info?.state !== 'unknown'

/**
 * Remembers what was last known for certain. A store that could not be read loses its orders on the board, and a
 * supplier that does not answer the state of its purchases: neither makes old orders new.
 */
export class OrderMemory {
  /** The lines of each store's last successful reading. */
  readonly #lines = new Map<string, readonly OrderLine[]>()
  readonly #purchases = new Map<string, OwnerclanInfo | undefined>()

  /** Returns what to compare `next` with; undefined for the first collection, which is announced to nobody. */
  compareWith(previous: Orders | undefined, next: Orders): readonly OrderLine[] | undefined {
    if (previous === undefined) {
      this.#lines.clear()
      this.#purchases.clear()
      return undefined
    }
    const before = new Map(previous.orders.map((line) => [lineKey(line), line]))
    for (const { storeId, state } of next.stores) {
      const wasRead =
        previous.stores.some((store) => store.storeId === storeId && store.state === 'ok') ||
        previous.orders.some((line) => line.storeId === storeId)
      if (state !== 'ok' || wasRead) continue
      const remembered = this.#lines.get(storeId) ?? next.orders.filter((line) => line.storeId === storeId)
      for (const line of remembered) before.set(lineKey(line), line)
    }
    const now = new Map(next.orders.map((line) => [lineKey(line), line]))
    return [...before].map(([key, line]) => {
      if (isCertain(line.ownerclan)) return line
      const known = this.#purchases.has(key) ? this.#purchases.get(key) : now.get(key)?.ownerclan
      return { ...line, ownerclan: known }
    })
  }

  remember({ stores, orders }: Orders) {
    for (const { storeId, state } of stores) {
      if (state !== 'ok') continue
      const own = orders.filter((line) => line.storeId === storeId)
      this.#lines.set(storeId, own)
      for (const line of own)
        if (isCertain(line.ownerclan)) this.#purchases.set(lineKey(line), line.ownerclan)
    }
  }
}

interface OrderNews {
  fresh: OrderLine[]
  /** Lines that lack their purchase from the supplier, and did not before. */
  missing: OrderLine[]
}

export function newsIn(before: readonly OrderLine[], { orders }: Orders): OrderNews {
  const known = new Set(before.map(lineKey))
  const lacking = new Set(before.filter(isOcMissing).map(lineKey))
  return {
    fresh: orders.filter((line) => !known.has(lineKey(line)) && !isComingBack(line)),
    missing: orders.filter((line) => isOcMissing(line) && !lacking.has(lineKey(line))),
  }
}

/** One popup for each changed line; all have the same text, so that together they say it once. */
export function popupsOf({ fresh, missing }: OrderNews, { orders }: Orders): PopupNotice[] {
  const first = fresh[0] ?? missing[0]
  if (first === undefined) return []
  const count = (lines: readonly OrderLine[]) =>
    new Set(lines.map(({ storeId, orderNo }) => JSON.stringify([storeId, orderNo]))).size
  const parts = [
    ...(fresh.length > 0 ? [`새 주문 ${count(fresh)}건`] : []),
    ...(missing.length > 0 ? [`OC 미발주 ${count(missing)}건`] : []),
  ]
  const notice = {
    title: ['코벨라', ...parts].join(' · '),
    body: `${first.storeTitle} · ${first.productName.slice(0, 60)}`,
    page: fresh.length > 0 ? ('new' as const) : ('oc-missing' as const),
  }
  const [isFresh, isMissing] = [new Set(fresh), new Set(missing)]
  return orders
    .filter((line) => isFresh.has(line) || isMissing.has(line))
    .map((line) => {
      const { storeId, productOrderNo, orderedAt } = line
      const identity = JSON.stringify([storeId, productOrderNo, orderedAt, isMissing.has(line)])
      return {
        ...notice,
        notificationId: `order:${identity}`,
        order: orderKey(line),
        orderSeverity: isFresh.has(line) ? 'normal' : 'important',
      }
    })
}
