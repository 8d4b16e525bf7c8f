import { purchaseHidden, type SortField, sortGroups } from '../../shared/orders/order-view'
import type { ShownOrder } from '../../shared/orders/shown-orders'
import { filterOrderGroups, findOrders, type OrderBoardSelection } from '../../shared/orders/workboard'

export interface Sorting {
  field: SortField
  ascending: boolean
}

/** What the seller wants to see of all orders. */
export interface BoardView {
  selection: OrderBoardSelection
  /** Empty for all stores. */
  storeId: string
  query: string
  hidePurchased: boolean
  sorting: Sorting
}

interface Listed {
  /** Those of the store in which the text stands. All counts are about them. */
  found: ShownOrder[]
  shown: ShownOrder[]
  /** How many finished orders the checkbox hides, or would hide. */
  purchased: number
}

/** `fresh`: the keys of the orders that the latest collection has brought. */
export function listOrders(
  all: readonly ShownOrder[],
  { selection, storeId, query, hidePurchased, sorting }: BoardView,
  fresh: ReadonlySet<string>,
  now: number,
): Listed {
  // The text search is slow, so it runs once.
  const found = findOrders(all, storeId, query)
  const matching = filterOrderGroups(found, selection, '', '', false, now, fresh)
  const filter = selection.kind === 'status' ? selection.id : 'all'
  const shown = matching.filter((order) => !purchaseHidden(order, hidePurchased, filter))
  return {
    found,
    shown: sortGroups(shown, sorting.field, sorting.ascending),
    purchased:
      selection.kind === 'status'
        ? matching.filter((order) => purchaseHidden(order, true, filter)).length
        : 0,
  }
}

/** A press on the head of a column sorts by it, and the next one turns the order round. */
export const sortedBy = (field: SortField, { field: sorted, ascending }: Sorting): Sorting => ({
  field,
  ascending: field === sorted ? !ascending : field === 'dueAt',
})
