import { json, noContent } from '../server'
import { type BackendSite, accountOf, refusal } from './account'

/** The application's automatic reports, and the messages that it sends to the seller's phone. */
export function reportRoutes(site: BackendSite) {
  site.on('POST /diagnostics/reports', (call) => {
    accountOf(call).diagnosticReports.push(call.body)
    return noContent()
  })

  site.on('POST /stock-reports', (call) => {
    const { stockReports } = accountOf(call)
    if (typeof call.body.itemKey !== 'string') {
      throw refusal(400, 'STOCK_REPORT_INVALID', '상품 코드가 없습니다.')
    }
    stockReports.push(call.body)
    return noContent()
  })

  site.on('GET /kakao/status', (call) => json({ available: accountOf(call).kakao.available }))

  site.on('POST /kakao/order-events', (call) => {
    const { kakao, stores } = accountOf(call)
    const { storeId, dedupeKey } = call.body
    const store = stores.find((other) => other.storeId === storeId)
    if (!store?.kakaoNotifyEnabled || !store.phoneNumber) return json({ sent: false, skipped: 'disabled' })
    if (kakao.sent.some((event) => event.dedupeKey === dedupeKey)) {
      return json({ sent: false, skipped: 'duplicate' })
    }
    kakao.sent.push(call.body)
    return json({ sent: true })
  })
}
