import { OrderActions, type OrderCenter } from '../market/order-actions'
import { actionsByStore } from '../orders/actions'
import type { SmartstoreOrderCenter } from '../smartstore/actions/smartstore-order-center'
import type { TossOrderCenter } from '../toss/actions/toss-order-center'
import type { St11OrderCenter } from '../st11/actions/st11-order-center'
import type { StoreList } from '../stores/store-list'
import type { Orders } from './open-orders'
import type { RoomHandlers } from './room-handlers'

export type Actions = ReturnType<typeof openActions>

interface ActionsOptions {
  orders: Orders
  stores: StoreList
  naver: SmartstoreOrderCenter
  toss: TossOrderCenter
  st11: St11OrderCenter
}

/** What the seller and the automations do with orders. */
export function openActions({ orders, stores, naver, toss, st11 }: ActionsOptions) {
  const { collector, sent } = orders
  const actionsIn = (center: OrderCenter) => new OrderActions({ center, orders: collector, sent })
  const actions = actionsByStore({
    listStores: stores.storesForWork,
    markets: { naver: actionsIn(naver), toss: actionsIn(toss), st11: actionsIn(st11) },
  })
  return { actions, handlers: { actions } satisfies RoomHandlers }
}
