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

export type InvoiceVerdict =
  | { kind: 'ready'; item: InvoiceItem; confirmFirst: boolean }
  | InvoiceQuestion
  /** The line needs no number from us, or none yet. */
  | { kind: 'nothing' }

const NOTHING = { kind: 'nothing' } as const

const awaitsNumber = (line: OrderLine) =>
  line.productOrderStatus === 'PAYED' && !line.invoiceNo?.trim() && !isWithCourier(line)

/** Some pieces were cancelled, and the buyer waits for the others. */
const awaitsRest = ({ claimStatus, isCancelUnclear }: OrderLine) =>
  claimStatus === 'CANCEL_DONE' && !isCancelUnclear

/** A memo names the order of what was bought, or we have bought it ourselves. */
function isSurelyBought({ ownerclan }: OrderLine, isOurPurchase: boolean): boolean {
  const { state, method } = ownerclan ?? {}
  return state === 'ordered' && (isByMemo(method) || (method === undefined && isOurPurchase))
}

/** What else the receiver gets may have been bought in place of the line's item. */
const mayHaveLeft = ({ ownerclan }: OrderLine): boolean =>
  [ownerclan, ...(ownerclan?.candidates ?? [])].some((parcel) => parcel?.trackingNumber)

type Parcel = Pick<OwnerclanLink, 'trackingNumber' | 'shippingCompany' | 'ocStatus'>

/** The purchases that the line is sent with. Another one of its order may hold other goods only. */
function parcelsOf({ ownerclan }: OrderLine): readonly Parcel[] {
  const links = liveLinks(ownerclan?.links)
  const withItem = links.filter(({ holds }) => holds === 'item')
  if (withItem.length > 0) return withItem
  return links.length > 0 || ownerclan === undefined ? links : [ownerclan]
}

/** Whether the supplier's tracking number of a line may be registered without the seller. */
export function invoiceVerdict(
  line: OrderLine,
  /** The keys that were tried before. */
  attempted: ReadonlySet<string>,
  /** We have bought the line ourselves. */
  isOurPurchase: boolean,
): InvoiceVerdict {
  if (classifyProductCode(line.sellerProductCode) === 'unknown' || line.supplierManual) return NOTHING
  const isClaim = line.section === 'claim' || isClaimed(line)
  if (!awaitsNumber(line) || (isClaim && !awaitsRest(line))) return NOTHING
  // What is sent after a claim a person has arranged.
  if (isClaim || !isSurelyBought(line, isOurPurchase)) {
    return mayHaveLeft(line) ? { kind: 'guessed' } : NOTHING
  }
  return line.deliveryOrderStatus?.trim() ? verdictOn(parcelsOf(line), line, attempted) : NOTHING
}

/** The same for a line that is surely sent with these parcels. */
function verdictOn(
  parcels: readonly Parcel[],
  { storeId, productOrderNo, placingOrderAt }: OrderLine,
  attempted: ReadonlySet<string>,
): InvoiceVerdict {
  const numbers = new Set(parcels.map((parcel) => parcel.trackingNumber?.trim() ?? ''))
  const [trackingNumber = '', ...others] = numbers
  if (trackingNumber === '' && others.length === 0) {
    if (parcels.every(isSent)) return { kind: 'unnumbered' }
    return parcels.every(({ ocStatus }) => ocStatus === undefined) ? { kind: 'unlisted' } : NOTHING
  }
  // Some have not left yet.
  if (numbers.has('')) return NOTHING
  if (others.length > 0) return { kind: 'parcels', count: numbers.size }
  if (attempted.has(autoInvoiceKey(storeId, productOrderNo, trackingNumber))) return NOTHING
  const [deliveryCompanyCode = 'UNKNOWN', ...otherCodes] = new Set(
    parcels.map(({ shippingCompany = '' }) => getShippingCompanyCode(shippingCompany.replaceAll(/\s/g, ''))),
  )
  if (deliveryCompanyCode === 'UNKNOWN' || otherCodes.length > 0) return { kind: 'unmapped', trackingNumber }
  const item = { productOrderNo, trackingNumber, deliveryCompanyCode }
  return { kind: 'ready', item, confirmFirst: !placingOrderAt }
}
