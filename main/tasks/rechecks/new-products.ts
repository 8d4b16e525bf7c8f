import { isRecord } from '../../../shared/base/checks'
import { groupBy } from '../../../shared/base/lists'
import { DAY, SECOND } from '../../../shared/base/time'
import { marketplaces } from '../../../shared/market/marketplace'
import type { ServerNotification } from '../../../shared/notices/server-notification'
import type { OwnerclanItem } from '../../../shared/ownerclan/purchase-record'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import type { Store } from '../../../shared/stores/store-record'
import { marketOf } from '../../../shared/stores/stores'
import type { Clock } from '../../base/clock'
import { keepState, type KeptState, type StateFile } from '../../base/state-file'
import { newsSince, noticeForStore } from '../../market/products/supplier-news'

/** So long a marketplace may take to create a product that it was sent. */
const LONGEST = 2 * DAY

interface NewProduct {
  storeId: string
  itemKey: string
  /** When it was not chosen yet. */
  since: number
}

interface NewProductsDeps {
  clock: Pick<Clock, 'now' | 'after'>
  /** `new-products.json` */
  file: StateFile
  /** When the store's present registration began, if one is running. */
  registeringSince: (storeId: string) => number | undefined
  listStores: () => Promise<readonly Store[]>
  /** The products of these codes that the backend's pool has. */
  productsByIds: (itemKeys: readonly string[]) => Promise<PreparedProduct[]>
  /** Asks the supplier. */
  ocItem: (store: Store, itemKey: string) => Promise<OwnerclanItem | undefined>
  /** When the last notice was made that has not found the product in the store. */
  lastMissing: (storeId: string, itemKey: string) => number
  /** Makes to-dos of them, and writes these down. */
  take: (notices: ServerNotification[]) => unknown
}

/**
 * Looks once at each product that has come to a store. While it was on its way no store had it, so nobody listened when the
 * supplier sold out of it or changed its price.
 */
export class NewProducts {
  #products: NewProduct[] = []
  readonly #kept: KeptState

  constructor(private readonly deps: NewProductsDeps) {
    this.#kept = keepState({
      ...deps,
      parse: productsIn,
      take: (saved) => void this.#products.unshift(...saved),
      content: () => this.#products,
      forget: () => void (this.#products = []),
    })
  }

  /** `sentAt`: when the marketplace was sent it, if that is known. */
  readonly add = ({ storeId, itemKey, sentAt }: Omit<NewProduct, 'since'> & { sentAt?: number }) => {
    const { clock, registeringSince } = this.deps
    const now = clock.now()
    const started = registeringSince(storeId)
    const isOfThisRun = started !== undefined && (sentAt ?? now) >= started
    // What was sent had been chosen less than a day before.
    const earlier = sentAt === undefined ? now - LONGEST : sentAt - DAY
    const since = isOfThisRun ? started : earlier
    const isOver = (product?: NewProduct) => product !== undefined && since - product.since > 2 * LONGEST
    // These only wait here while another computer does the automatic work. It has found and compared them itself.
    while (isOver(this.#products[0])) this.#products.shift()
    this.#products.push({ storeId, itemKey, since })
    this.#kept.trySave()
  }

  /** Looks at all that have come since. Those of which nobody could tell now are looked at next time. */
  readonly check = async () => {
    const all = this.#products
    const products = [...all]
    if (products.length === 0) return
    const { clock, listStores, productsByIds, ocItem, lastMissing, take } = this.deps
    const stores = new Map((await listStores()).map((store) => [store.storeId, store]))
    const itemKeys = [...new Set(products.map(({ itemKey }) => itemKey))]
    const pool = groupBy(await productsByIds(itemKeys), ({ productId }) => productId)
    const now = clock.now()
    const done = new Set<NewProduct>()
    const notices: ServerNotification[] = []
    for (const product of products) {
      const { storeId, itemKey, since } = product
      const store = stores.get(storeId)
      const [pooled] = pool.get(itemKey) ?? []
      // One that was prepared for this registration is as new as that.
      const chosenAt = Math.max(since, (pooled?.createdAt ?? 0) + SECOND)
      const news = store && (await newsSince(chosenAt, pooled, () => ocItem(store, itemKey)))
      // A list of stores may be short for once.
      const isMissed = store === undefined && now - since < 2 * LONGEST
      if (news === 'later' || isMissed) continue
      done.add(product)
      if (store === undefined || news === undefined || news === 'unknown') continue
      const market = marketOf(store)
      const what = 'soldOut' in news ? '품절' : '상품 동기화'
      const title = `${marketplaces[market].name} ${what}(등록 중 변경)`
      const notificationId = `new-product:${storeId}:${itemKey}:${now}`
      // Not the present time: whatever the supplier tells from now on is newer, also where this clock is fast.
      const createdAt = Math.max(pooled?.updatedAt ?? since, lastMissing(storeId, itemKey))
      notices.push(noticeForStore({ notificationId, createdAt, storeId, market, itemKey, title }, news))
    }
    // Another seller may have signed in meanwhile.
    if (this.#products !== all) return
    if (notices.length > 0) take(notices)
    this.#products = all.filter((product) => !done.has(product))
    this.#kept.trySave()
  }
}

function productsIn(json: unknown): NewProduct[] {
  const isProduct = (one: unknown): one is NewProduct =>
    isRecord(one) &&
    typeof one.storeId === 'string' &&
    typeof one.itemKey === 'string' &&
    typeof one.since === 'number'
  if (!Array.isArray(json) || !json.every(isProduct)) throw new Error('not a list of new products')
  return json
}
