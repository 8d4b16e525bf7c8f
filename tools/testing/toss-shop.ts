import { join } from 'node:path'
import { systemClock } from '../../main/base/clock'
import { OrderActions } from '../../main/market/orders/order-actions'
import { FakeCatalog } from '../../main/market/products/fake-catalog'
import { openTossShop } from '../../main/toss/shop'
import type { OrderLine } from '../../shared/orders/order-line'
import type { StoreCollectResult } from '../../shared/orders/snapshot'
import { testRegistration } from './toss-registration'
import { tossCollectorStores, type tossSetup } from './toss-setup'

const [store] = tossCollectorStores

/** All that is done for a store in the stand-in Toss center, with the board that shows its orders. */
export function tossShop(setup: Awaited<ReturnType<typeof tossSetup>>, folder: string) {
  // The functions below share this object and replace its orders with new arrays, so a test should
  // read board.orders afresh after each step.
  const board = {
    orders: [] as OrderLine[],
    /** Pages of the center that were shown to the seller. */
    shown: [] as unknown[],
  }
  const parts = testRegistration()
  const { market } = openTossShop({
    ...parts,
    clock: systemClock,
    http: setup.http,
    governor: setup.governor,
    file: (name) => join(folder, name),
    catalog: new FakeCatalog(),
    getOrdersSnapshot: () => board,
    obstacle: () => undefined,
    center: setup.access,
    session: { openInCenter: async (_storeId, place) => void board.shown.push(place?.url) },
    // Like the real one it wants them once.
    productNumbers: { due: () => board.orders.length === 0, carry: (_storeId, read) => ({ ...read }) },
    refreshStoreOrders() {},
  })
  const collect = async (): Promise<StoreCollectResult> => {
    if (store === undefined) throw new Error('There is no store')
    const { signal } = new AbortController()
    const result = await market.orders.collect(store, { signal, started() {} })
    // A collection that fails leaves the earlier orders on the board; the caller still gets its
    // result.
    if (result.store.state === 'ok') board.orders = result.orders
    return result
  }
  const actions = new OrderActions({
    center: market.orderCenter,
    orders: {
      getOrdersSnapshot: () => board,
      publishConfirmedOrders: (id, numbers) => market.orders.confirmed?.(id, numbers),
      publishSeenOrders(_storeId, lines) {
        // Replaces lines by their number and adds none: with A and B on the board, seeing a newer
        // B and a C leaves A and the newer B.
        const seen = new Map(lines.map((line) => [line.productOrderNo, line]))
        board.orders = board.orders.map((line) => seen.get(line.productOrderNo) ?? line)
      },
      // These two leave the board alone; only the variant that waits collects again, and it tells
      // whether that succeeded.
      refreshStoreOrders: () => {},
      refreshStoreOrdersLater: () => {},
      refreshStoreOrdersAndWait: async () => (await collect()).store.state === 'ok',
    },
    sent: { sending() {}, isUnderWay: () => false, settled() {}, unclear() {} },
  })
  return { market, actions, board, collect }
}
