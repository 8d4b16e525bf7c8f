import { classifyOrderLine } from '../../shared/orders/order-category'
import type { OrderLine, OrderSheet } from '../../shared/orders/order-line'
import { orderKey } from '../../shared/orders/order-view'
import {
  LOOKBACK_DAYS,
  type OrdersSnapshot,
  type StoreCollection,
  type StoreCollectResult,
} from '../../shared/orders/snapshot'
import type { Clock } from '../base/clock'
import type { OrderSupplier } from './supplier'

const nothing = (): OrdersSnapshot => ({
  running: false,
  lookbackDays: LOOKBACK_DAYS,
  stores: [],
  orders: [],
  manualOnly: true,
})

interface OrderBoardDeps {
  clock: Pick<Clock, 'now'>
  supplier: OrderSupplier
  /** Sends the snapshot to the page. */
  publish: (snapshot: OrdersSnapshot) => void
}

/**
 * The orders of all stores as everybody sees them. Rows and lists are replaced, never changed in place; only the marks
 * that others lay over a line are.
 */
export class OrderBoard {
  #current = nothing()
  /** The receivers, by order. They stay here: no snapshot, file or log gets them. */
  readonly #sheets = new Map<string, OrderSheet>()
  /** How often a store's lines were overtaken by something that a collection under way cannot know. */
  readonly #revisions = new Map<string, number>()

  constructor(private readonly deps: OrderBoardDeps) {}

  get current(): OrdersSnapshot {
    return this.#current
  }

  change(part: Partial<OrdersSnapshot>) {
    this.#current = { ...this.#current, ...part }
  }

  publish(part: Partial<OrdersSnapshot> = {}) {
    this.change(part)
    this.deps.publish(this.#current)
  }

  revision(storeId: string): number {
    return this.#revisions.get(storeId) ?? 0
  }

  /** What was read of the store up to now is no longer taken. */
  outdate(storeId: string) {
    this.#revisions.set(storeId, this.revision(storeId) + 1)
  }

  /** Puts a store's new row and lines in the place of its old ones. */
  accept({ store, orders, sheets }: StoreCollectResult) {
    const { storeId } = store
    const others = this.#without(storeId)
    this.change({
      stores: [...others.stores, { ...store }],
      orders: [...others.orders, ...orders.map((line) => this.toSnapshotOrder(line))],
    })
    if (sheets === undefined) return
    this.#dropSheets((sheet) => sheet.storeId === storeId)
    for (const sheet of sheets) this.#sheets.set(orderKey(storeId, sheet.orderNo), sheet)
  }

  /** Everybody's copy of a line that was just read. */
  toSnapshotOrder(collected: OrderLine): OrderLine {
    const line = { ...collected }
    delete line.receiverTelNo1
    return this.#laidOver(line)
  }

  /** Only these stores are still there. */
  keepOnly(storeIds: ReadonlySet<string>) {
    const { stores, orders } = this.#current
    this.change({
      stores: stores.filter(({ storeId }) => storeIds.has(storeId)),
      orders: orders.filter(({ storeId }) => storeIds.has(storeId)),
    })
    this.#dropSheets(({ storeId }) => !storeIds.has(storeId))
  }

  /** Nobody can say how any store stands. */
  fail(message: string) {
    const stores = this.#current.stores.map(
      ({ storeId, title }): StoreCollection => ({ storeId, title, state: 'error', message }),
    )
    this.change({ stores, orders: [] })
    this.#sheets.clear()
  }

  /** The store was logged out, or deleted. */
  clearStore(storeId: string, removed: boolean) {
    this.outdate(storeId)
    this.#dropSheets((sheet) => sheet.storeId === storeId)
    const cleared = ({ title }: StoreCollection): StoreCollection => ({ storeId, title, state: 'logged-out' })
    this.publish({
      stores: removed
        ? this.#without(storeId).stores
        : this.#current.stores.map((row) => (row.storeId === storeId ? cleared(row) : row)),
      orders: this.#without(storeId).orders,
    })
  }

  /** Shows lines as confirmed before the next collection finds them so. */
  confirm(storeId: string, productOrderNos: readonly string[]) {
    this.outdate(storeId)
    const confirmed = new Set(productOrderNos)
    for (const line of this.#current.orders) {
      if (line.storeId !== storeId || !confirmed.has(line.productOrderNo)) continue
      line.placingOrderAt = this.deps.clock.now()
      Object.assign(line, classifyOrderLine(line))
    }
    this.publish()
  }

  /** Something was ordered from the supplier, or linked to a purchase. */
  layOver() {
    for (const line of this.#current.orders) this.#laidOver(line)
    this.publish()
  }

  /** The receiver of an order that still needs something done. */
  sheet(storeId: string, orderNo: string): OrderSheet {
    const open = this.#current.orders.some(
      (line) =>
        line.storeId === storeId &&
        line.orderNo === orderNo &&
        (line.productOrderStatus === 'PAYED' || line.section === 'claim'),
    )
    const sheet = open ? this.#sheets.get(orderKey(storeId, orderNo)) : undefined
    if (sheet === undefined) throw new Error('진행 중 주문의 배송지 정보를 다시 수집해 주세요.')
    return sheet
  }

  /** The seller has signed out. */
  reset() {
    this.#sheets.clear()
    this.#current = nothing()
    this.publish()
  }

  #laidOver(line: OrderLine): OrderLine {
    this.deps.supplier.overlay(line)
    return Object.assign(line, classifyOrderLine(line))
  }

  #without(gone: string): Pick<OrdersSnapshot, 'stores' | 'orders'> {
    const { stores, orders } = this.#current
    return {
      stores: stores.filter(({ storeId }) => storeId !== gone),
      orders: orders.filter(({ storeId }) => storeId !== gone),
    }
  }

  #dropSheets(gone: (sheet: OrderSheet) => boolean) {
    for (const [key, sheet] of this.#sheets) if (gone(sheet)) this.#sheets.delete(key)
  }
}
