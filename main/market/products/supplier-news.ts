import type { MarketplaceType } from '../../../shared/market/marketplace'
import type { ServerNotification } from '../../../shared/notices/server-notification'
import type { OwnerclanItem } from '../../../shared/ownerclan/purchase-record'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import { isPassing } from '../../diagnostics/classify'

/*
 * What the supplier has told of a product while nobody listened for its store: the backend's pool knows it, and so does
 * the supplier itself.
 */

const LONGEST_TITLE = 200

/** `recheck`: the backend can't tell, so the supplier is asked. */
export type SupplierChange = 'soldout' | 'sync' | 'recheck'

/** The state of a product at the supplier, as notices tell it. */
interface SupplierSnapshot {
  status: string
  price: number
  shippingFee?: number
  options: { key?: string; quantity: number; price: number; optionAttributes: Attributes }[]
}

type Attributes = { name: string; value: string }[]

type PoolProduct = Pick<
  PreparedProduct,
  'productId' | 'title' | 'status' | 'price' | 'deliveryFee' | 'options' | 'updatedAt'
>

/** Returns what must be done for a product. Undefined when nothing has changed since then. */
export function changeSince(product: PoolProduct | undefined, since: number): SupplierChange | undefined {
  if (product === undefined) return 'recheck'
  if (product.status === 'outofstock') return 'soldout'
  // It says the same of what the supplier has given up and of what a marketplace has stopped.
  if (product.status !== 'valid') return 'recheck'
  if (!(product.updatedAt >= since)) return undefined
  return productSnapshot(product) ? 'sync' : 'recheck'
}

/**
 * Returns how a product is now, or undefined when nothing has changed since then. `later`: the supplier could not be
 * reached, which says nothing about the product. `unknown`: nobody can tell.
 */
export async function newsSince(
  since: number,
  product: PoolProduct | undefined,
  ask: () => Promise<OwnerclanItem | undefined>,
): Promise<SupplierNews | 'later' | 'unknown' | undefined> {
  const change = changeSince(product, since)
  if (change === undefined) return undefined
  if (change === 'soldout' && product) return { soldOut: product }
  try {
    const snapshot = change === 'sync' && product ? productSnapshot(product) : itemSnapshot(await ask())
    return snapshot === undefined ? 'unknown' : { snapshot, name: product?.title }
  } catch (error) {
    return isPassing(error) ? 'later' : 'unknown'
  }
}

/** Returns undefined when a number is missing: none is guessed. */
const productSnapshot = ({ price, deliveryFee, options }: PoolProduct) =>
  snapshotOf('available', { price, shippingFee: deliveryFee, options })

const itemSnapshot = ({ status, ...item }: OwnerclanItem = {}) =>
  typeof status === 'string' ? snapshotOf(status, item) : undefined

const isNumber = (value: unknown): value is number => Number.isFinite(value)

function snapshotOf(
  status: string,
  { price, shippingFee, options }: Pick<OwnerclanItem, 'price' | 'shippingFee' | 'options'>,
): SupplierSnapshot | undefined {
  const known = (options ?? []).flatMap((option) => {
    const { key, quantity, price: cost, optionAttributes } = option
    if (!isNumber(quantity) || !isNumber(cost)) return []
    const attributes = (optionAttributes ?? []).map(({ name, value }) => ({
      name: name ?? '',
      value: value ?? '',
    }))
    const code = String(key ?? '')
    return [{ ...(code && { key: code }), quantity, price: cost, optionAttributes: attributes }]
  })
  if (!isNumber(price) || known.length < (options ?? []).length) return undefined
  return { status, price, ...(isNumber(shippingFee) && { shippingFee }), options: known }
}

interface Heading {
  notificationId: string
  createdAt: number
  storeId: string
  market: MarketplaceType
  itemKey: string
  /** Stands before the product's name. */
  title: string
}

type SupplierNews = { soldOut: PoolProduct } | { snapshot: SupplierSnapshot; name?: string }

/** A notice like those of the backend, for one store. */
export function noticeForStore(
  { notificationId, createdAt, storeId, market, itemKey, title }: Heading,
  news: SupplierNews,
): ServerNotification {
  const isSoldOut = 'soldOut' in news
  const name = isSoldOut ? news.soldOut.title : news.name
  return {
    notificationId,
    createdAt,
    handler: 'system',
    storeId,
    type: isSoldOut ? 'product.soldout' : 'product.price',
    title: `${title}: ${name || itemKey}`.slice(0, LONGEST_TITLE),
    body: '',
    payload: {
      itemKey,
      ...(name && { productName: name }),
      market,
      ...(isSoldOut
        ? { ocStatus: 'soldout', soldOutOptions: soldOutOptions(news.soldOut), availableOptions: [] }
        : { ocStatus: news.snapshot.status, oc: news.snapshot }),
    },
  }
}

const soldOutOptions = ({ options }: PoolProduct) =>
  options.map(({ optionAttributes }) => ({
    attributes: (optionAttributes ?? []).map(({ name, value }) => ({ name: name ?? '', value: value ?? '' })),
  }))
