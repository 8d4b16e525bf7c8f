import { OrderActions } from '../market/order-actions'
import { actionsByStore } from '../orders/actions'
import type { SmartstoreOrderCenter } from '../smartstore/actions/smartstore-order-center'
import type { StoreList } from '../stores/store-list'
import type { Orders } from './open-orders'
import type { RoomHandlers } from './room-handlers'

export type Actions = ReturnType<typeof openActions>

interface ActionsOptions {
  orders: Orders
  stores: StoreList
  naver: SmartstoreOrderCenter
}

/** What the seller and the automations do with orders. */
export function openActions({ orders, stores, naver }: ActionsOptions) {
  const { collector, sent } = orders
  const actions = actionsByStore({
    listStores: stores.collectorStores,
    markets: { naver: new OrderActions({ center: naver, orders: collector, sent }) },
  })
  return { actions, handlers: { actions } satisfies RoomHandlers }
}
