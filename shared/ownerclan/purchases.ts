import type { OrderLine } from '../orders/order-line'
import type { OwnerclanLink } from './match-record'
import { choicesNamed } from './order-option'
import { deriveLumaroOrOwnerclanProductId } from './product-code'
import type { OwnerclanOrder, OwnerclanOrderProduct, OwnerclanTime } from './purchase-record'

/* How purchases are read and found, for whoever asks which of them belongs to an order. */

/** Undefined for a purchase without an id. Nothing can be said of such a one. */
export function purchaseIdOf({ key, id }: Pick<OwnerclanOrder, 'key' | 'id'>): string | undefined {
  const found = String(key ?? id ?? '')
  return found.trim() === '' ? undefined : found
}

export const isCancelled = ({ status }: Pick<OwnerclanOrder, 'status'>): boolean => status === 'cancelled'

/** In milliseconds. Undefined when there is none. */
export function ownerclanCreatedAt(value: OwnerclanTime | null | undefined): number | undefined {
  if (value === undefined || value === null || value === '') return undefined
  const number = Number(value)
  const time = Number.isFinite(number) ? (number < 1e12 ? number * 1000 : number) : Date.parse(String(value))
  return time > 0 ? time : undefined
}

/**
 * Whether a memo names the order. A part of a longer number says nothing, but Korean text may stand right beside it.
 */
export function sellerNoteMatchesOrderId(
  note: string | null | undefined,
  orderId: string | undefined,
): boolean {
  if (!note || !orderId) return false
  const joins = (character: string | undefined) => character !== undefined && /[A-Za-z0-9]/.test(character)
  for (let at = note.indexOf(orderId); at >= 0; at = note.indexOf(orderId, at + 1)) {
    if (!joins(note[at - 1]) && !joins(note[at + orderId.length])) return true
  }
  return false
}

export const hasItem = (purchase: OwnerclanOrder | undefined, itemKey: string | null): boolean =>
  itemKey !== null && (purchase?.products ?? []).some((product) => product.itemKey === itemKey)

/** How many there are of each item. */
export function quantitiesOf(
  products: readonly { itemKey?: string | null; quantity?: number | null }[],
): Map<string, number> {
  const sums = new Map<string, number>()
  for (const { itemKey, quantity } of products) {
    if (itemKey) sums.set(itemKey, (sums.get(itemKey) ?? 0) + (quantity ?? 0))
  }
  return sums
}

/** How many of each item the lines need. */
export const neededItems = (
  lines: readonly Pick<OrderLine, 'sellerProductCode' | 'quantity'>[],
): Map<string, number> =>
  quantitiesOf(
    lines.map(({ sellerProductCode, quantity }) => ({
      itemKey: deriveLumaroOrOwnerclanProductId(sellerProductCode),
      quantity,
    })),
  )

/** `itemKey` and `option`: what the link's line needs of the purchase. */
export function linkOf(
  purchase: OwnerclanOrder,
  matchMethod?: OwnerclanLink['matchMethod'],
  itemKey: string | null = null,
  option = '',
): OwnerclanLink {
  const sent = parcelOf(purchase, itemKey, option)
  return {
    purchaseId: purchaseIdOf(purchase) ?? '',
    ocStatus: purchase.status ?? undefined,
    trackingNumber: sent?.trackingNumber ?? undefined,
    shippingCompany: sent?.shippingCompanyName ?? undefined,
    amount: chargedFor(purchase),
    matchMethod,
  }
}

/** Each item may leave in a parcel of its own. Once all has left, an item without a number lies with the others. */
function parcelOf({ products, status }: OwnerclanOrder, itemKey: string | null, option: string) {
  const isSent = ({ trackingNumber }: OwnerclanOrderProduct) => Boolean(trackingNumber)
  const alike = products?.filter((product) => itemKey !== null && product.itemKey === itemKey) ?? []
  const own = ofOption(alike, option)
  const isWaiting = status === 'preparing' && own.length > 0
  return own.find(isSent) ?? (isWaiting ? undefined : products?.find(isSent))
}

const choiceOf = ({ itemOptionInfo }: OwnerclanOrderProduct) =>
  (itemOptionInfo?.optionAttributes ?? []).map(({ name, value }) => ({
    name: name ?? '',
    value: value ?? '',
  }))

/** Whether the option of a line may mean what was bought. */
export const isNamedBy = (option: string, product: OwnerclanOrderProduct): boolean =>
  choicesNamed(option, [choiceOf(product)]).length > 0

/** A buyer may take one item in two colours. Returns all when the supplier's options have other names. */
function ofOption(products: readonly OwnerclanOrderProduct[], option: string) {
  if (products.length < 2) return products
  const choices = products.map(choiceOf)
  const named = new Set(choicesNamed(option, choices))
  const found = products.filter((_, index) => named.has(choices[index] ?? []))
  return found.length > 0 ? found : products
}

function chargedFor({ transactions }: OwnerclanOrder): number | undefined {
  if (!transactions?.length) return undefined
  let sum = 0
  for (const { amount } of transactions) {
    if (typeof amount?.value !== 'number') return undefined
    sum += amount.value
  }
  return Number.isFinite(sum) ? Math.abs(sum) : undefined
}

/** The purchases that a line is sent with: neither cancelled, nor made for other lines of its order. */
export const liveLinks = (links: readonly OwnerclanLink[] = []): OwnerclanLink[] =>
  links.filter(({ ocStatus, holds }) => ocStatus !== 'cancelled' && holds !== 'others')
