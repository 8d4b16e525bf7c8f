import type { OrderLine, OrderPart } from '../../shared/orders/order-line'
import { linesByOrder, orderKey } from '../../shared/orders/order-view'

const known = new WeakMap<readonly OrderLine[], ReadonlyMap<string, readonly OrderLine[]>>()

/**
 * The lines of each order on the board, by its key. Journals grow for years, so nobody may look through all lines for
 * each of their rows. The board replaces its list and never changes it, so each one is sorted once.
 */
export function boardOrders(lines: readonly OrderLine[]): ReadonlyMap<string, readonly OrderLine[]> {
  const orders = known.get(lines) ?? linesByOrder(lines)
  known.set(lines, orders)
  return orders
}

/** The lines on the board that a journal's row is about. */
export function linesOfRow(lines: readonly OrderLine[], row: OrderPart): OrderLine[] {
  const order = boardOrders(lines).get(orderKey(row)) ?? []
  return order.filter(({ productOrderNo }) => row.productOrderNos.includes(productOrderNo))
}
