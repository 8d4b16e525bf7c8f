import type { ServerNotification } from '../../../shared/notices/server-notification'
import type { OwnerclanItem } from '../../../shared/ownerclan/purchase-record'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import { TOSS_CATCH_UP_TASK_PREFIX, TOSS_PAUSED_SINCE } from '../../../shared/toss/pause'

const LONGEST_TITLE = 200

/** `recheck`: the backend can't tell, so the supplier is asked. */
export type CatchUpKind = 'soldout' | 'sync' | 'recheck'

/** The state of a product at the supplier, as notices tell it. */
interface Snapshot {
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

/** Returns what must be done for a product. Undefined when nothing has changed since the pause began. */
export function classifyCatchUp(
  product: PoolProduct | undefined,
  since = TOSS_PAUSED_SINCE,
): CatchUpKind | undefined {
  if (product === undefined) return 'recheck'
  if (product.status === 'outofstock') return 'soldout'
  // It says the same of what the supplier has given up and of what a marketplace has stopped.
  if (product.status !== 'valid') return 'recheck'
  if (!(product.updatedAt >= since)) return undefined
  return productSnapshot(product) ? 'sync' : 'recheck'
}

/** Returns undefined when a number is missing: none is guessed. */
export const productSnapshot = ({ price, deliveryFee, options }: PoolProduct): Snapshot | undefined =>
  snapshotOf('available', { price, shippingFee: deliveryFee, options })

export const itemSnapshot = ({ status, ...item }: OwnerclanItem): Snapshot | undefined =>
  typeof status === 'string' ? snapshotOf(status, item) : undefined

const isNumber = (value: unknown): value is number => Number.isFinite(value)

function snapshotOf(
  status: string,
  { price, shippingFee, options }: Pick<OwnerclanItem, 'price' | 'shippingFee' | 'options'>,
): Snapshot | undefined {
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

interface Run {
  storeId: string
  itemKey: string
  /** When the store's run began: the same product gets one to-do in it. */
  startedAt: number
  now: number
}

/** A notice like those of the backend, for one store. */
export function catchUpNotification(
  { storeId, itemKey, startedAt, now }: Run,
  news: { soldOut: PoolProduct } | { snapshot: Snapshot; name?: string },
): ServerNotification {
  const isSoldOut = 'soldOut' in news
  const name = isSoldOut ? news.soldOut.title : news.name
  const title = `토스쇼핑 ${isSoldOut ? '품절' : '상품 동기화'}(재개 확인): ${name || itemKey}`
  return {
    notificationId: `${TOSS_CATCH_UP_TASK_PREFIX}${storeId}:${itemKey}:${startedAt}`,
    createdAt: now,
    handler: 'system',
    storeId,
    type: isSoldOut ? 'product.soldout' : 'product.price',
    title: title.slice(0, LONGEST_TITLE),
    body: '',
    payload: {
      itemKey,
      ...(name && { productName: name }),
      market: 'toss',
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
