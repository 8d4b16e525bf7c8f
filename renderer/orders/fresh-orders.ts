import { orderKey } from '../../shared/orders/order-view'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'

const lineKeys = ({ orders }: OrdersSnapshot) =>
  new Set(orders.map(({ storeId, productOrderNo }) => JSON.stringify([storeId, productOrderNo])))

/** Knows the orders that the latest finished collection brought. */
export function freshOrders() {
  let last: { collectedAt?: number; lines: ReadonlySet<string> } | undefined
  let keys: ReadonlySet<string> = new Set()
  return {
    keys: () => keys,
    take(snapshot: OrdersSnapshot | undefined, initial: boolean) {
      if (snapshot === undefined || snapshot.running || snapshot.collectedAt === last?.collectedAt) return
      const known = last?.lines
      if (!initial) {
        const fresh = snapshot.orders.filter(
          ({ storeId, productOrderNo }) => !known?.has(JSON.stringify([storeId, productOrderNo])),
        )
        keys = new Set(fresh.map(({ storeId, orderNo }) => orderKey(storeId, orderNo)))
      }
      last = { collectedAt: snapshot.collectedAt, lines: lineKeys(snapshot) }
    },
  }
}
