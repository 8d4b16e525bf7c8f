/*
 * Checks what the application reports and keeps it in the caller's account, where it can be read
 * back. Diagnostic and stock reports are stored just as they came. A message to the phone must
 * also pass the store's settings and a check for repeats; one that fails there is answered
 * normally with `sent: false` and a reason, not with an error.
 */
import { json, noContent } from '../server'
import { recordOf } from '../../shared/base/checks'
import type { KakaoEventName } from '../../shared/notices/kakao-event'
import { type BackendSite, accountOf, areTexts, refusal } from './account'

/**
 * The record type makes the compiler demand each event name, so a new one cannot be forgotten
 * here.
 */
const KAKAO_EVENTS: Readonly<Record<KakaoEventName, true>> = {
  new_orders: true,
  auto_order_success: true,
  auto_order_failure: true,
  insufficient_balance: true,
  inquiries: true,
  cancel_oc_cancelled: true,
  cancel_oc_requested: true,
  cancel_shipped: true,
}

/** The application's automatic reports, and the messages that it sends to the seller's phone. */
export function reportRoutes(site: BackendSite) {
  site.on('POST /diagnostics/reports', (call) => {
    const { diagnosticReports } = accountOf(call)
    if (!areTexts(call.body.kind, recordOf(call.body.incident).fingerprint)) {
      throw refusal(400, 'REPORT_INVALID', '보고 내용을 확인하세요.')
    }
    diagnosticReports.push(call.body)
    return noContent()
  })

  site.on('POST /stock-reports', (call) => {
    const { stockReports } = accountOf(call)
    const { itemKey, observed, source, options } = call.body
    // A report on options needs the list of them; one on the whole product does not.
    const isWhole = observed === 'soldout' || (observed === 'option-soldout' && Array.isArray(options))
    if (!areTexts(itemKey, source) || !isWhole) {
      throw refusal(400, 'STOCK_REPORT_INVALID', '품절 정보를 확인하세요.')
    }
    stockReports.push(call.body)
    return noContent()
  })

  site.on('GET /kakao/status', (call) => json({ available: accountOf(call).kakao.available }))

  site.on('POST /kakao/order-events', (call) => {
    const { kakao, stores } = accountOf(call)
    const { storeId, dedupeKey, event } = call.body
    // Applies to each top-level value as text: 200 characters pass, 201 do not.
    const isTooLong = Object.values(call.body).some((text) => String(text).length > 200)
    if (!areTexts(storeId, dedupeKey) || isTooLong || !Object.hasOwn(KAKAO_EVENTS, String(event))) {
      throw refusal(400, 'KAKAO_INVALID', '알림 내용을 확인하세요.')
    }
    const store = stores.find((other) => other.storeId === storeId)
    // Comes before the check for repeats and stores nothing, so the same key can still be sent
    // once the setting is on. An unknown store also counts as 'disabled'.
    if (!store?.kakaoNotifyEnabled || !store.phoneNumber) return json({ sent: false, skipped: 'disabled' })
    if (kakao.sent.some((earlier) => earlier.dedupeKey === dedupeKey)) {
      return json({ sent: false, skipped: 'duplicate' })
    }
    kakao.sent.push(call.body)
    return json({ sent: true })
  })
}
