import { HOUR } from '../../shared/base/time'
import type { ServerNotification } from '../../shared/notices/server-notification'
import type { OwnerclanItem } from '../../shared/ownerclan/purchase-record'
import { isItemKey } from '../../shared/products/seller-code'
import type { Store } from '../../shared/stores/store-record'
import { isOurs, marketOf } from '../../shared/stores/stores'
import type { Clock } from '../base/clock'
import { newsSince, noticeForStore } from '../market/products/supplier-news'

/** An order that can't be bought is tried several times. */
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
  readonly #checked = new Map<string, number>()

  constructor(private readonly deps: ProductRecheckDeps) {}

  /** Where nobody can tell now, the next order in vain does it. */
  readonly check = async ({ storeId = '', itemKey }: { storeId?: string; itemKey: string }) => {
    const { clock, automationOwner, listStores, ocItem, take } = this.deps
    const now = clock.now()
    const place = `${storeId}:${itemKey}`
    const age = now - (this.#checked.get(place) ?? 0)
    if (!isItemKey(itemKey) || !automationOwner() || (age >= 0 && age < PAUSE_MS)) return
    this.#checked.set(place, now)
    const store = (await listStores()).find((one) => one.storeId === storeId && isOurs(one))
    if (store === undefined) return
    const news = await newsSince(now, undefined, () => ocItem(store, itemKey))
    if (news === undefined || typeof news === 'string') return
    const heading = { notificationId: `recheck:${place}:${now}`, createdAt: now, storeId, itemKey }
    const market = marketOf(store)
    take([noticeForStore({ ...heading, market, title: '상품 동기화(다시 확인)' }, news)])
  }
}
