import { lineKey, orderKey } from '../../shared/orders/order-view'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'

/** Remembers which orders were new in the latest finished collection. */
export function freshOrders() {
  let last: { collectedAt?: number; lines: ReadonlySet<string> } | undefined
  let keys: ReadonlySet<string> = new Set()
  return {
    keys: () => keys,
    take(snapshot: OrdersSnapshot | undefined, initial: boolean) {
      if (snapshot === undefined || snapshot.running || snapshot.collectedAt === last?.collectedAt) return
      const known = last?.lines
      if (!initial) {
        const fresh = snapshot.orders.filter((line) => !known?.has(lineKey(line)))
        keys = new Set(fresh.map(({ storeId, orderNo }) => orderKey(storeId, orderNo)))
      }
      last = { collectedAt: snapshot.collectedAt, lines: new Set(snapshot.orders.map(lineKey)) }
    },
  }
}
