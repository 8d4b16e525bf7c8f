import type { AppSettings, AppSettingsPatch } from '../../shared/account/settings-record'
import { isRecord } from '../../shared/base/checks'
import type { LocalNotice } from '../../shared/notices/notice-record'
import { isFilled, isPaused } from '../../shared/products/keeping/fill'
import type { ProductStatusCounts } from '../../shared/products/keeping/counts'
import { entryOf } from '../../shared/stores/per-store'
import type { Clock } from '../base/clock'
import { CodedError } from '../base/errors'
import { addMissing, keepState, type KeptState, savedMap, type StateFile } from '../base/state-file'
import { GONE_AFTER } from '../market/roll-call'
import type { ComparedCatalog, ProductCatalog } from './catalog/product-catalog'

/** A small store may lose all of its products on one day. */
const MANY = 20

interface ClosedStoresDeps {
  clock: Pick<Clock, 'now' | 'after'>
  file: StateFile
  catalog: Pick<ProductCatalog, 'count'>
  settings: () => AppSettings
  change: (patch: AppSettingsPatch) => unknown
  notice: (notices: LocalNotice[]) => void
}

/** How many products shoppers find in a store, and how many it has besides. */
interface Counted {
  offered: number
  stopped: number
}

const isCounted = (value: unknown): value is Counted =>
  isRecord(value) && typeof value.offered === 'number' && typeof value.stopped === 'number'

/**
 * Somebody has ended the sale of nearly all products of a store in its center, such as for the holidays. It must not be
 * opened again with new ones, so automatic registration pauses there until the seller goes on with it.
 */
export class ClosedStores {
  /** What each marketplace has counted last. */
  readonly #counts = new Map<string, Counted>()
  /** Since when each store has seemed to be closed. */
  readonly #closedSince = new Map<string, number>()
  readonly #kept: KeptState

  constructor(private readonly deps: ClosedStoresDeps) {
    this.#kept = keepState({
      ...deps,
      parse: (json) => savedMap(json, isCounted),
      take: (saved) => addMissing(this.#counts, saved),
      content: () => Object.fromEntries(this.#counts),
      forget: () => this.#counts.clear(),
    })
  }

  /** Call it with each comparison of a catalog with its marketplace. What we delete ourselves leaves the catalog before. */
  readonly noteCompared = ({ storeId, removed = 0 }: Pick<ComparedCatalog, 'storeId' | 'removed'>) => {
    if (isMost(removed, this.#listed(storeId))) this.#pause(storeId, removed)
  }

  /** Call it with what the marketplace counts now. */
  readonly noteCounted = (
    storeId: string,
    { total, sale, outOfStock, unadmission = 0 }: ProductStatusCounts,
  ) => {
    const now = this.deps.clock.now()
    const offered = sale + outOfStock + unadmission
    const stopped = total - offered
    const before = this.#counts.get(storeId) ?? { offered, stopped }
    const gone = before.offered - offered
    // What we have deleted ourselves is neither off sale there nor in the catalog.
    const byOthers = Math.max(stopped - before.stopped, this.#listed(storeId) - offered)
    const isClosed = isMost(gone, offered) && isMost(byOthers, offered)
    const since = this.#closedSince.get(storeId) ?? now
    if (isClosed && now - since < GONE_AFTER) {
      this.#closedSince.set(storeId, since)
      return
    }
    this.#closedSince.delete(storeId)
    this.#counts.set(storeId, { offered, stopped })
    this.#kept.trySave()
    if (isClosed) this.#pause(storeId, gone)
  }

  /** Throws while nobody can tell whether the store is closed: a busy center may count no products, too. */
  readonly assertOpen = (storeId: string) => {
    if (!this.#closedSince.has(storeId)) return
    const message = '센터에 판매 중인 상품이 거의 없습니다. 계속 그런지 확인한 뒤 새 상품을 올립니다.'
    throw new CodedError('STORE_SEEMS_CLOSED', message, { cls: 'upstream' })
  }

  #listed(storeId: string): number {
    return this.deps.catalog.count(storeId) ?? 0
  }

  #pause(storeId: string, gone: number) {
    const { clock, settings, change, notice } = this.deps
    const { autoFillPaused, autoRotateStores } = settings()
    const isKept = isFilled(settings(), storeId) || entryOf(autoRotateStores, storeId)?.enabled === true
    if (!isKept || isPaused(settings(), storeId)) return
    change({ autoFillPaused: { ...autoFillPaused, [storeId]: true } })
    const createdAt = clock.now()
    notice([
      {
        notificationId: `closed-store:${storeId}:${createdAt}`,
        createdAt,
        handler: 'human',
        type: 'closed-store',
        title: '자동 채우기를 일시 중지했습니다',
        body: `판매자센터에서 상품 ${gone}개가 판매중지되거나 삭제되어, 쉬는 스토어에 새 상품을 올리지 않습니다. 다시 채우려면 상품관리에서 ‘다시 시작’을 누르세요.`,
        storeId,
      },
    ])
  }
}

const isMost = (gone: number, left: number): boolean => gone >= MANY && gone > 4 * left
