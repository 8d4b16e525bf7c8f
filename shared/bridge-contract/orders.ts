import { call, event, text } from './define'

export const orders = {
  get: call<() => unknown>([]),
  refresh: call<() => void>([]),
  refreshStoreOrders: call<(storeId: string) => void>([text]),
  getSheet: call<(storeId: string, orderNo: string) => unknown>([text, text]),
  onUpdated: event<unknown>('orders:updated'),
}
