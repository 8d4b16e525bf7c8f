import { lineKey, orderKey } from '../../shared/orders/order-view'
import { isComingBack } from '../../shared/orders/shipped'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'

/** Remembers which orders were new in the latest finished collection of all stores, and in those of single ones since. */
export function freshOrders() {
  let collectedAt: number | undefined
  /** Every line that was ever shown: a store that could not be read for a while brings its old orders back. */
  const known = new Set<string>()
  /** What a store has when it is first read was there before. */
  const readStores = new Set<string>()
  let keys: ReadonlySet<string> = new Set()
  return {
    keys: () => keys,
    /** Takes the orders that a popup told of: a window that opened since then can't know what was new. */
    add: (told: readonly string[]) => {
      keys = new Set([...keys, ...told])
    },
    take(snapshot: OrdersSnapshot | undefined, initial: boolean) {
      if (snapshot === undefined || snapshot.collectedAt === collectedAt) return
      // A window that opens while a collection runs sees the orders of the one before.
      if (snapshot.running && !initial) return
      collectedAt = snapshot.collectedAt
      const { orders, stores } = snapshot
      const lines = orders.filter((line) => !known.has(lineKey(line)))
      const fresh = lines.filter((line) => readStores.has(line.storeId) && !isComingBack(line)).map(orderKey)
      for (const line of lines) known.add(lineKey(line))
      for (const { storeId } of [...orders, ...stores.filter(({ state }) => state === 'ok')]) {
        readStores.add(storeId)
      }
      if (initial) return
      // Each order that is worked on has its store read again. A notice of new orders must still find them then.
      keys = new Set(snapshot.progress?.full === false ? [...keys, ...fresh] : fresh)
    },
  }
}
