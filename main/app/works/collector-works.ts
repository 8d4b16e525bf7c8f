import type { Works } from '../../../shared/bridge-contract'
import type { InquiriesSnapshot } from '../../../shared/inquiries/inquiry-record'
import type { OrdersSnapshot } from '../../../shared/orders/snapshot'
import type { Collector } from '../services'

export interface CollectorWorksDeps {
  orders: Collector<OrdersSnapshot>
  inquiries: Collector<InquiriesSnapshot>
}

/** The page hears of the orders as they come in; it does not wait for the end of a collection. */
export const orderWorks = ({
  orders,
}: CollectorWorksDeps): Pick<Works['orders'], 'get' | 'refresh' | 'refreshStoreOrders'> => ({
  get: () => orders.snapshot(),
  refresh: () => void orders.refresh(),
  refreshStoreOrders: (storeId) => void orders.refresh([storeId]),
})

export const inquiryWorks = ({
  inquiries,
}: CollectorWorksDeps): Pick<Works['inquiries'], 'get' | 'refresh'> => ({
  get: () => inquiries.snapshot(),
  refresh: (storeId) => inquiries.refresh(storeId === undefined ? undefined : [storeId]),
})
