import type { StoreListRow } from '../../shared/stores/store-record'
import type { StoreSetupView } from '../../shared/stores/store-setup-record'
import type { InquiriesSnapshot } from '../../shared/inquiries/inquiry-record'
import type { LoginStatus } from '../../shared/market/login'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import type { NavContext } from './nav-config'
import type { StoreMenuState } from './screens'

/** What the home knows of the seller's stores and work, from whichever side it came last. */
export class HomeData {
  orders?: OrdersSnapshot
  inquiries?: InquiriesSnapshot
  newReports = 0
  stores: readonly StoreListRow[] = []
  /** The store that the stores page shows; empty for none. */
  selectedStore = ''
  /** The stores page knows the list better than the first answer. */
  hasStoresOfPage = false
  readonly connections = new Map<string, LoginStatus>()

  context(onStoresPage: boolean): NavContext {
    const { orders, inquiries, newReports, stores, selectedStore, connections } = this
    return {
      snapshot: orders,
      inquiries,
      newReports,
      stores,
      connections,
      selectedStore: onStoresPage ? selectedStore : undefined,
    }
  }

  takeList(rows: readonly StoreListRow[]) {
    this.stores = rows.filter(({ storeId }) => storeId)
  }

  takeStoresOfPage({ stores, selectedId }: StoreMenuState) {
    this.selectedStore = selectedId
    if (stores === undefined) return
    this.hasStoresOfPage = true
    this.takeList(stores)
    const known = new Set(this.stores.map(({ storeId }) => storeId))
    for (const storeId of this.connections.keys()) if (!known.has(storeId)) this.connections.delete(storeId)
  }

  changeStores(change: (row: StoreListRow) => Partial<StoreListRow>) {
    this.stores = this.stores.map((row) => ({ ...row, ...change(row) }))
  }

  /** A store counts as incomplete by its saved settings; its login shows by itself. Answers whether anything changed. */
  takeSetup(views: readonly StoreSetupView[]): boolean {
    const incomplete = new Map(
      views.map(({ storeId, steps }) => [
        storeId,
        steps.some(({ id, state }) => id !== 'login' && state !== 'done'),
      ]),
    )
    const newest = ({ storeId, setupIncomplete }: StoreListRow) => incomplete.get(storeId) ?? setupIncomplete
    if (this.stores.every((row) => newest(row) === row.setupIncomplete)) return false
    this.changeStores((row) => ({ setupIncomplete: newest(row) }))
    return true
  }

  /** Answers whether the state of any store's collection changed. */
  takeOrders(next: OrdersSnapshot): boolean {
    const states = (snapshot?: OrdersSnapshot) =>
      JSON.stringify(snapshot?.stores.map(({ storeId, state }) => [storeId, state]))
    const changed = states(this.orders) !== states(next)
    this.orders = next
    return changed
  }
}
