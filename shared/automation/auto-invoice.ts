import type { InvoiceItem } from '../orders/actions/action-results'
import { getShippingCompanyCode } from '../orders/delivery-company'
import { isClaimed } from '../orders/order-category'
import type { OrderLine } from '../orders/order-line'
import { isWithCourier } from '../orders/shipped'
import { isByMemo, type OwnerclanLink } from '../ownerclan/match-record'
import { classifyProductCode } from '../ownerclan/product-code'
import { liveLinks } from '../ownerclan/purchases'
import { isSent } from './auto-cancel'

/** One tracking number of one line is tried once. */
export const autoInvoiceKey = (storeId: string, productOrderNo: string, trackingNumber: string): string =>
  JSON.stringify([storeId, productOrderNo, trackingNumber])

/** What only the seller can find out before a number is registered. */
export type InvoiceQuestion =
  /** We don't know the courier, so the seller has to choose it. */
  | { kind: 'unmapped'; trackingNumber: string }
  /** The line was sent in several parcels, and the marketplace takes one number. */
  | { kind: 'parcels'; count: number }
  /** A parcel for the same receiver has left, and only a person can say whether it is this line's. */
  | { kind: 'guessed' }
  /** It has left, and there is no number for the buyer: not every supplier sends by courier, nor always to the buyer. */
  | { kind: 'unnumbered' }
  /** We have bought it, and the supplier's list doesn't have it: the store may have another account there by now. */
  | { kind: 'unlisted' }

interface Refusal {
  eligible: false
  reason: string
  ask?: InvoiceQuestion
}

export type AutoInvoiceEligibility = { eligible: true; item: InvoiceItem; confirmFirst: boolean } | Refusal

const refused = (reason: string, ask?: InvoiceQuestion): Refusal => ({ eligible: false, reason, ask })

/** Some pieces were cancelled, and the buyer waits for the others. */
const awaitsRest = ({ claimStatus, isCancelUnclear }: OrderLine) =>
  claimStatus === 'CANCEL_DONE' && !isCancelUnclear

/** A memo names the order of what was bought, or we have bought it ourselves. */
function isSurelyBought({ ownerclan }: OrderLine, isOurPurchase: boolean): boolean {
  const { state, method } = ownerclan ?? {}
  return state === 'ordered' && (isByMemo(method) || (method === undefined && isOurPurchase))
}

/** Whether something has left that may be the line's: its item, or without one what was bought in place of it. */
function mayHaveLeft({ ownerclan }: OrderLine): boolean {
  if (liveLinks(ownerclan?.links).length > 0) return Boolean(ownerclan?.trackingNumber)
  return [ownerclan, ...(ownerclan?.candidates ?? [])].some((parcel) => parcel?.trackingNumber)
}

type Parcel = Pick<OwnerclanLink, 'trackingNumber' | 'shippingCompany' | 'ocStatus'>

/** The purchases that the line is sent with. Another one of its order may hold other goods only. */
function parcelsOf({ ownerclan }: OrderLine): readonly Parcel[] {
  const links = liveLinks(ownerclan?.links)
  const withItem = links.filter(({ holds }) => holds === 'item')
  if (withItem.length > 0) return withItem
  return links.length > 0 || ownerclan === undefined ? links : [ownerclan]
}

/** Why the line gets no number from us, whatever has left for it. */
function refusalOf(line: OrderLine, appJournalPlaced: boolean): Refusal | undefined {
  if (classifyProductCode(line.sellerProductCode) === 'unknown') return refused('OC 상품 아님')
  if (line.supplierManual) return refused('직접 발주 표시')
  const isSure = isSurelyBought(line, appJournalPlaced)
  const guessed = mayHaveLeft(line) ? ({ kind: 'guessed' } as const) : undefined
  if (!isSure && !guessed) return refused('OC 발주 매칭 확인 필요')
  const isClaim = line.section === 'claim' || isClaimed(line)
  if (isClaim && !awaitsRest(line)) return refused('클레임 주문')
  if (line.productOrderStatus !== 'PAYED') return refused('발송대기 주문 아님')
  if (line.invoiceNo?.trim() || isWithCourier(line)) return refused('이미 송장 등록됨')
  // What is sent after a claim a person has arranged.
  if (isClaim) return refused('클레임 주문', guessed)
  if (!isSure) return refused('OC 발주 매칭 확인 필요', guessed)
  return line.deliveryOrderStatus?.trim() ? undefined : refused('센터 배송 상태 없음')
}

/** The one number that all parcels of a line have, or why there is none. */
function numberOf(parcels: readonly Parcel[]): string | Refusal {
  const numbers = new Set(parcels.map((parcel) => parcel.trackingNumber?.trim() ?? ''))
  const [trackingNumber = '', ...others] = numbers
  if (trackingNumber === '' && others.length === 0) {
    const isUnlisted = parcels.every(({ ocStatus }) => ocStatus === undefined)
    const kind = parcels.every(isSent) ? 'unnumbered' : isUnlisted ? 'unlisted' : undefined
    return refused('OC 송장 대기', kind && { kind })
  }
  if (numbers.has('')) return refused('OC 송장 일부 대기')
  if (others.length === 0) return trackingNumber
  return refused('OC 송장 여러 개 · 직접 확인 필요', { kind: 'parcels', count: numbers.size })
}

/** Whether the supplier's tracking number of a line may be registered without the seller. */
export function autoInvoiceEligibility(
  line: OrderLine,
  enabled: boolean,
  /** The keys that were tried before. */
  attempted: ReadonlySet<string>,
  /** We have bought the line ourselves. */
  appJournalPlaced = false,
): AutoInvoiceEligibility {
  if (!enabled) return refused('자동 등록 꺼짐')
  const refusal = refusalOf(line, appJournalPlaced)
  if (refusal !== undefined) return refusal
  const parcels = parcelsOf(line)
  const trackingNumber = numberOf(parcels)
  if (typeof trackingNumber !== 'string') return trackingNumber
  const { storeId, productOrderNo, placingOrderAt } = line
  if (attempted.has(autoInvoiceKey(storeId, productOrderNo, trackingNumber))) {
    return refused('자동 등록 시도 기록 있음')
  }
  const [deliveryCompanyCode = 'UNKNOWN', ...otherCodes] = new Set(
    parcels.map(({ shippingCompany = '' }) => getShippingCompanyCode(shippingCompany.replaceAll(/\s/g, ''))),
  )
  if (deliveryCompanyCode === 'UNKNOWN' || otherCodes.length > 0) {
    return refused('택배사 직접 선택 필요', { kind: 'unmapped', trackingNumber })
  }
  const item = { productOrderNo, trackingNumber, deliveryCompanyCode }
  return { eligible: true, item, confirmFirst: !placingOrderAt }
}
