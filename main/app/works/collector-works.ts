import type { Works } from '../../../shared/bridge-contract'
import type { InquiryCollecting, OrderCollecting } from '../services'

export interface CollectorWorksDeps {
  orders: OrderCollecting
  inquiries: InquiryCollecting
}

/** The page hears of the orders as they come in; it does not wait for the end of a collection. */
export const orderWorks = ({
  orders,
}: CollectorWorksDeps): Pick<Works['orders'], 'get' | 'refresh' | 'refreshStoreOrders'> => ({
  get: () => orders.getOrdersSnapshot(),
  refresh: () => orders.refreshOrders(),
  refreshStoreOrders: (storeId) => orders.refreshStoreOrders([storeId]),
})

export const inquiryWorks = ({
  inquiries,
}: CollectorWorksDeps): Pick<Works['inquiries'], 'get' | 'refresh'> => ({
  get: () => inquiries.getInquiriesSnapshot(),
  refresh: (storeId) => inquiries.refreshInquiries(storeId),
})
