import type { InquiriesSnapshot } from '../../../shared/inquiries/inquiry-record'
import type { InquiryCollecting } from '../services'

/** Keeps the place of the collector that is not built: it can be switched like one, and never has anything. */
export function emptyInquiries(publish: (snapshot: InquiriesSnapshot) => void): InquiryCollecting {
  let manualOnly = true
  const snapshot = () => ({ running: false, manualOnly, stores: [], inquiries: [] })
  const setAuto = (auto: boolean) => {
    manualOnly = !auto
    publish(snapshot())
  }
  return {
    getInquiriesSnapshot: snapshot,
    setAuto,
    start: () => publish(snapshot()),
    stop: () => setAuto(false),
    async refreshInquiries() {},
    refreshInquiriesAfterWake() {},
    clearStoreInquiries() {},
  }
}
