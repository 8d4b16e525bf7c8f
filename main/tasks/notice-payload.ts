import { isRecord, recordOf } from '../../shared/base/checks'
import { isMarketplace, type MarketplaceType } from '../../shared/market/marketplace'
import type { ServerNotification } from '../../shared/notices/server-notification'
import type { SoldOutOption } from '../../shared/products/center/center-product'
import { isItemKey } from '../../shared/products/seller-code'

type Notice = Pick<ServerNotification, 'type' | 'payload'>

/** The status that each type tells where the notice has none. */
const SOLDOUT_TYPES = new Map([
  ['product.soldout', 'soldout'],
  ['option.soldout', undefined],
  ['product.discontinued', 'discontinued'],
])

export interface ProductPayload {
  itemKey: string
  /** Older notices for one store name its marketplace. */
  market?: MarketplaceType
}

/** Throws the message unless the notice names a product. */
export function productIn({ payload }: Notice, message: string): ProductPayload {
  const { itemKey, market } = recordOf(payload)
  const isKnown = typeof market === 'string' && isMarketplace(market)
  if (typeof itemKey !== 'string' || !isItemKey(itemKey) || !(market === undefined || isKnown)) {
    throw new Error(message)
  }
  return { itemKey, ...(isKnown && { market }) }
}

type Attributes = SoldOutOption['attributes']

export const isAttributes = (value: unknown): value is Attributes =>
  Array.isArray(value) &&
  value.every((one) => isRecord(one) && typeof one.name === 'string' && typeof one.value === 'string')

const isSoldOutOption = (value: unknown): value is SoldOutOption =>
  isRecord(value) && isAttributes(value.attributes)

export function soldOutOptionsIn({ payload }: Notice, message: string): SoldOutOption[] {
  const { soldOutOptions } = recordOf(payload)
  if (!Array.isArray(soldOutOptions) || !soldOutOptions.every(isSoldOutOption)) throw new Error(message)
  return soldOutOptions
}

/** Returns the notice's name for the product. */
export function productNameIn({ payload }: Notice): string | undefined {
  const { productName } = recordOf(payload)
  return typeof productName === 'string' && productName !== '' ? productName : undefined
}

/** The product at the supplier, as the notice tells it. */
export interface NoticeItem {
  status: string
  options: Record<string, unknown>[]
  price?: unknown
  shippingFee?: unknown
}

/**
 * Returns what the supplier had a moment before the notice was made, so that it need not be asked again. Notices about
 * sold-out products may come with less; their options then count 1 or 0.
 */
export function noticeItem({ type, payload }: Notice): NoticeItem | undefined {
  const { oc, ocStatus, availableOptions, soldOutOptions } = recordOf(payload)
  const { status: known, options, price, shippingFee } = recordOf(oc)
  if (typeof known === 'string' && Array.isArray(options)) {
    return { status: known, options: options.map(recordOf), price, shippingFee }
  }
  const status = typeof ocStatus === 'string' ? ocStatus : SOLDOUT_TYPES.get(type)
  if (!SOLDOUT_TYPES.has(type) || status === undefined || !Array.isArray(soldOutOptions)) return undefined
  const counted = (list: unknown, quantity: number) =>
    (Array.isArray(list) ? list : []).map((option) => {
      const { key, attributes } = recordOf(option)
      return { key, quantity, optionAttributes: attributes }
    })
  return { status, options: [...counted(availableOptions, 1), ...counted(soldOutOptions, 0)] }
}

/** Whether the supplier has nothing of the product left to sell. */
export const isOver = ({ status, options }: NoticeItem): boolean =>
  ['soldout', 'outOfStock', 'discontinued', 'prohibited'].includes(status) ||
  (options.length > 0 && !options.some(isInStock))

export const hasSnapshot = ({ payload }: Notice): boolean => isRecord(recordOf(payload).oc)

export const attributesOf = ({ optionAttributes }: Record<string, unknown>): Attributes =>
  isAttributes(optionAttributes) ? optionAttributes : []

export const isInStock = ({ quantity }: Record<string, unknown>): boolean => Number(quantity) > 0
