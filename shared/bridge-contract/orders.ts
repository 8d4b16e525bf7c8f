import { call, event, number, text } from './define'
import type { CollectProgress } from '../orders/collect-progress-record'
import type { OrderLine, OrderSheet } from '../orders/order-line'
import type { FirstOrders, OrdersUpdate } from '../orders/orders-update'

export const orders = {
  get: call<() => FirstOrders>([]),
  /** The lines that `get` had no room for, from this place on. None when its state can't be read any more. */
  getMore: call<(state: number, from: number) => readonly OrderLine[]>([number, number]),
  /** The lines of a store for which something was sent that may have arrived. */
  getUnclear: call<(storeId: string) => readonly OrderLine[]>([text]),
  refresh: call<() => void>([]),
  refreshStoreOrders: call<(storeId: string) => void>([text]),
  getSheet: call<(storeId: string, orderNo: string) => OrderSheet>([text, text]),
  onUpdated: event<OrdersUpdate>('orders:updated'),
  /** How far a collection is, while nothing else has changed. */
  onProgress: event<CollectProgress | undefined>('orders:progress'),
  /** The keys of the orders that a clicked popup was about; the list of new orders is opened next. */
  onNews: event<string[]>('orders:news'),
}
