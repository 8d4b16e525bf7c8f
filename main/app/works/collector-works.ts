import type { Works } from '../../../shared/bridge-contract'
import type { OrderCollector } from '../../orders/collector'
import type { InquiryCollecting } from '../services'

interface CollectorWorksDeps {
  orders: OrderCollector
  inquiries: InquiryCollecting
}

/** The page hears of the orders as they come in; it does not wait for the end of a collection. */
export const orderWorks = ({ orders }: CollectorWorksDeps): Works['orders'] => ({
  get: () => orders.getOrdersSnapshot(),
  refresh: () => orders.refreshOrders(),
  refreshStoreOrders: (storeId) => orders.refreshStoreOrders([storeId]),
  getSheet: (storeId, orderNo) => orders.getOrderSheet(storeId, orderNo),
})

export const inquiryWorks = ({
  inquiries,
}: CollectorWorksDeps): Pick<Works['inquiries'], 'get' | 'refresh'> => ({
  get: () => inquiries.getInquiriesSnapshot(),
  refresh: (storeId) => inquiries.refreshInquiries(storeId),
})
