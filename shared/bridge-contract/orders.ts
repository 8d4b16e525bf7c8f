import { call, event, text } from './define'
import type { OrderSheet } from '../orders/order-line'
import type { OrdersSnapshot } from '../orders/snapshot'

export const orders = {
  get: call<() => OrdersSnapshot>([]),
  refresh: call<() => void>([]),
  refreshStoreOrders: call<(storeId: string) => void>([text]),
  getSheet: call<(storeId: string, orderNo: string) => OrderSheet>([text, text]),
  onUpdated: event<OrdersSnapshot>('orders:updated'),
  /** The keys of the orders that a clicked popup was about; the list of new orders is opened next. */
  onNews: event<string[]>('orders:news'),
}
