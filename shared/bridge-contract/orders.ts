import { call, event, text } from './define'
import type { CollectProgress } from '../orders/collect-progress-record'
import type { OrderSheet } from '../orders/order-line'
import type { OrdersSnapshot } from '../orders/snapshot'

export const orders = {
  get: call<() => OrdersSnapshot>([]),
  refresh: call<() => void>([]),
  refreshStoreOrders: call<(storeId: string) => void>([text]),
  getSheet: call<(storeId: string, orderNo: string) => OrderSheet>([text, text]),
  onUpdated: event<OrdersSnapshot>('orders:updated'),
  /** How far a collection is, while nothing else has changed. */
  onProgress: event<CollectProgress | undefined>('orders:progress'),
  /** The keys of the orders that a clicked popup was about; the list of new orders is opened next. */
  onNews: event<string[]>('orders:news'),
}
