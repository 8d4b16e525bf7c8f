import { HOUR } from '../../../shared/base/time'
import type { ServerNotification } from '../../../shared/notices/server-notification'
import type { OwnerclanItem } from '../../../shared/ownerclan/purchase-record'
import { isItemKey } from '../../../shared/products/seller-code'
import type { Store } from '../../../shared/stores/store-record'
import { isOurs, marketOf } from '../../../shared/stores/stores'
import type { Clock } from '../../base/clock'
import { newsSince, noticeForStore } from '../../market/products/supplier-news'

/** An order that can't be bought is tried several times, and a product that can't be saved stays as it is. */
const PAUSE_MS = HOUR

interface ProductRecheckDeps {
  clock: Pick<Clock, 'now'>
  automationOwner: () => boolean
  listStores: () => Promise<readonly Store[]>
  /** Asks the supplier. */
  ocItem: (store: Store, itemKey: string) => Promise<OwnerclanItem | undefined>
  /** Makes to-dos of them, and writes these down. */
  take: (notices: ServerNotification[]) => unknown
}

/**
 * Brings a product to what the supplier has now, though no notice has come. A person may have put on sale what is gone,
 * perhaps by saving an old edit page, or may have started a stopped sale again with the price of before.
 */
export class ProductRecheck {
  /** When each product was last compared. */
  readonly #checked = new Map<string, number>()

  constructor(private readonly deps: ProductRecheckDeps) {}

  /** Returns whether a to-do was made. Where nobody can tell now, the next order in vain does it. */
  readonly check = async ({ storeId = '', itemKey }: { storeId?: string; itemKey: string }) => {
    const { clock, automationOwner, listStores, ocItem, take } = this.deps
    const now = clock.now()
    const place = `${storeId}:${itemKey}`
    for (const [other, at] of this.#checked) {
      if (at > now || now - at >= PAUSE_MS) this.#checked.delete(other)
    }
    if (!isItemKey(itemKey) || !automationOwner() || this.#checked.has(place)) return false
    this.#checked.set(place, now)
    const store = (await listStores()).find((one) => one.storeId === storeId && isOurs(one))
    if (store === undefined) return false
    const news = await newsSince(now, undefined, () => ocItem(store, itemKey))
    if (news === undefined || typeof news === 'string') return false
    const heading = { notificationId: `recheck:${place}:${now}`, createdAt: now, storeId, itemKey }
    const market = marketOf(store)
    take([noticeForStore({ ...heading, market, title: '상품 동기화(다시 확인)' }, news)])
    return true
  }
}
