import type { Handlers } from '../../../shared/bridge-contract'
import type { OrderCollector } from '../../orders/collector'
import type { InquiryCollecting } from '../services'

interface CollectorHandlersDeps {
  orders: OrderCollector
  inquiries: InquiryCollecting
}

/** The page hears of the orders as they come in; it does not wait for the end of a collection. */
export const orderHandlers = ({ orders }: CollectorHandlersDeps): Handlers['orders'] => ({
  get: () => orders.getOrdersSnapshot(),
  refresh: () => orders.refreshOrders(),
  refreshStoreOrders: (storeId) => orders.refreshStoreOrders([storeId]),
  getSheet: (storeId, orderNo) => orders.getOrderSheet(storeId, orderNo),
})

export const inquiryHandlers = ({
  inquiries,
}: CollectorHandlersDeps): Pick<Handlers['inquiries'], 'get' | 'refresh'> => ({
  get: () => inquiries.getInquiriesSnapshot(),
  refresh: (storeId) => inquiries.refreshInquiries(storeId),
})
