import type { InvoiceItem } from '../orders/actions/action-results'
import { getShippingCompanyCode } from '../orders/delivery-company'
import { isClaimed } from '../orders/order-category'
import type { OrderLine } from '../orders/order-line'
import { isWithCourier } from '../orders/shipped'
import { classifyProductCode } from '../ownerclan/product-code'
import { liveLinks } from '../ownerclan/purchases'

/** One tracking number of one line is tried once. */
export const autoInvoiceKey = (storeId: string, productOrderNo: string, trackingNumber: string): string =>
  JSON.stringify([storeId, productOrderNo, trackingNumber])

export type AutoInvoiceEligibility =
  | { eligible: true; item: InvoiceItem; confirmFirst: boolean }
  | { eligible: false; reason: string }
  /** We don't know the courier, so the seller has to choose it. */
  | { eligible: false; reason: string; unmapped: true; trackingNumber: string }
  /** The line was sent in several parcels, and the marketplace takes one number. */
  | { eligible: false; reason: string; parcels: number }
  /** A parcel for the same receiver has left, and only a person can say whether it is this line's. */
  | { eligible: false; reason: string; guessed: true }
  /** It has left, and there is no number: not every supplier sends by courier. */
  | { eligible: false; reason: string; unnumbered: true }
  /** We have bought it, and the supplier's list doesn't have it: the store may have another account there by now. */
  | { eligible: false; reason: string; unlisted: true }

const refused = (reason: string) => ({ eligible: false, reason }) as const

/** Some pieces were cancelled, and the buyer waits for the others. A person has arranged what is sent. */
const awaitsRest = (line: OrderLine) =>
  line.isPartClaim === true &&
  line.section !== 'claim' &&
  line.claimStatus === 'CANCEL_DONE' &&
  line.productOrderStatus === 'PAYED' &&
  !line.invoiceNo?.trim() &&
  !isWithCourier(line)

/** Whether the supplier's tracking number of a line may be registered without the seller. */
export function autoInvoiceEligibility(
  line: OrderLine,
  enabled: boolean,
  /** The keys that were tried before. */
  attempted: ReadonlySet<string>,
  /** We have bought the line ourselves. */
  appJournalPlaced = false,
): AutoInvoiceEligibility {
  const { storeId, productOrderNo, ownerclan, deliveryOrderStatus } = line
  if (!enabled) return refused('자동 등록 꺼짐')
  if (classifyProductCode(line.sellerProductCode) === 'unknown') return refused('OC 상품 아님')
  if (line.supplierManual) return refused('직접 발주 표시')
  const method = ownerclan?.method
  const isNamed = method === 'sellerNote' || method === 'note' || (method === undefined && appJournalPlaced)
  const isSure = ownerclan?.state === 'ordered' && isNamed
  const unsure = refused('OC 발주 매칭 확인 필요')
  if (ownerclan === undefined || !(isSure || ownerclan.trackingNumber)) return unsure
  if (line.section === 'claim' || isClaimed(line)) {
    const claimed = refused('클레임 주문')
    return awaitsRest(line) && ownerclan.trackingNumber ? { ...claimed, guessed: true } : claimed
  }
  if (line.productOrderStatus !== 'PAYED') return refused('발송대기 주문 아님')
  if (line.invoiceNo?.trim() || isWithCourier(line)) return refused('이미 송장 등록됨')
  if (!isSure) return { ...unsure, guessed: true }
  if (!deliveryOrderStatus?.trim()) return refused('센터 배송 상태 없음')

  const links = liveLinks(ownerclan.links)
  // Another parcel of the order may hold other goods only.
  const withItem = links.filter(({ holds }) => holds === 'item')
  const live = withItem.length > 0 ? withItem : links.length > 0 ? links : [ownerclan]
  const numbers = live.map(({ trackingNumber }) => trackingNumber?.trim() ?? '')
  const [trackingNumber, ...others] = new Set(numbers.filter(Boolean))
  if (trackingNumber === undefined) {
    const waits = refused('OC 송장 대기')
    const hasLeft = live.every(({ ocStatus = '' }) => ['shipped', 'delivered'].includes(ocStatus))
    if (hasLeft) return { ...waits, unnumbered: true }
    return live.every(({ ocStatus }) => ocStatus === undefined) ? { ...waits, unlisted: true } : waits
  }
  if (numbers.includes('')) return refused('OC 송장 일부 대기')
  if (others.length > 0) {
    return { ...refused('OC 송장 여러 개 · 직접 확인 필요'), parcels: others.length + 1 }
  }
  if (attempted.has(autoInvoiceKey(storeId, productOrderNo, trackingNumber))) {
    return refused('자동 등록 시도 기록 있음')
  }
  const [deliveryCompanyCode = 'UNKNOWN', ...otherCodes] = new Set(
    live.map(({ shippingCompany = '' }) => getShippingCompanyCode(shippingCompany.replaceAll(/\s/g, ''))),
  )
  if (deliveryCompanyCode === 'UNKNOWN' || otherCodes.length > 0) {
    return { ...refused('택배사 직접 선택 필요'), unmapped: true, trackingNumber }
  }
  return {
    eligible: true,
    item: { productOrderNo, trackingNumber, deliveryCompanyCode },
    confirmFirst: !line.placingOrderAt,
  }
}
