import type { InquiriesSnapshot } from '../../../shared/inquiries/inquiry-record'
import type { OrdersSnapshot } from '../../../shared/orders/snapshot'
import type { InquiryCollecting, OrderCollecting } from '../services'

/*
 * Keep the places of collectors that are not built: they can be switched like them, and never have anything.
 */

export function emptyOrders(publish: (snapshot: OrdersSnapshot) => void): OrderCollecting {
  const orders = switched(
    { running: false, manualOnly: true, lookbackDays: 30, stores: [], orders: [] },
    publish,
  )
  return {
    ...orders,
    getOrdersSnapshot: orders.snapshot,
    refreshOrders() {},
    refreshStoreOrders() {},
    refreshOrdersAfterWake() {},
    clearStoreOrders() {},
    onCollected: () => () => {},
  }
}

export function emptyInquiries(publish: (snapshot: InquiriesSnapshot) => void): InquiryCollecting {
  const inquiries = switched({ running: false, manualOnly: true, stores: [], inquiries: [] }, publish)
  return {
    ...inquiries,
    getInquiriesSnapshot: inquiries.snapshot,
    async refreshInquiries() {},
    refreshInquiriesAfterWake() {},
    clearStoreInquiries() {},
  }
}

function switched<Snapshot extends { manualOnly: boolean }>(
  empty: Snapshot,
  publish: (snapshot: Snapshot) => void,
) {
  let manualOnly = true
  const snapshot = () => ({ ...empty, manualOnly })
  const setAuto = (auto: boolean) => {
    manualOnly = !auto
    publish(snapshot())
  }
  return { snapshot, setAuto, start: () => publish(snapshot()), stop: () => setAuto(false) }
}
