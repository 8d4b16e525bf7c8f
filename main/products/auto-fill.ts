import type { AppSettings } from '../../shared/account/settings-record'
import type { LoginStatus } from '../../shared/market/login'
import { type MarketplaceType, marketplaces } from '../../shared/market/marketplace'
import { autoFillRoom, isFilled, isPaused } from '../../shared/products/fill'
import { entryOf } from '../../shared/stores/per-store'
import type { Store } from '../../shared/stores/store-record'
import { isOurs, marketOf } from '../../shared/stores/stores'
import { messageOf } from '../base/errors'
import { classifyFollowUp } from '../diagnostics/classify'
import { diag } from '../diagnostics/diag'
import type { StoreRoom } from '../market/products/filling'
import type { RegisterProducts } from './registration-port'

/** For one run of a store. The next hour brings the others. */
const MOST_PRODUCTS = 500

interface AutoFillDeps {
  market: MarketplaceType
  settings: () => AppSettings
  listStores: () => Promise<readonly Store[]>
  /** The store's products are being changed, or a person is logging in to it. */
  isBusy: (storeId: string) => boolean
  checkStatus: (storeId: string) => Promise<LoginStatus>
  capacity: (storeId: string) => Promise<StoreRoom>
  /** Codes that a person has asked for and that could not be registered yet. */
  pendingCodes: (storeId: string) => readonly string[]
  /** Completes what was registered lately. */
  enrich: (storeId: string) => Promise<unknown>
  register: RegisterProducts
}

/** Keeps the stores of one marketplace as full as their sellers want. */
export class AutoFill {
  constructor(private readonly deps: AutoFillDeps) {}

  /** One store after another. The failure of one does not keep the others waiting. */
  readonly run = async () => {
    const { market, listStores, isBusy } = this.deps
    for (const store of await listStores()) {
      const { storeId } = store
      if (!isOurs(store) || marketOf(store) !== market || isBusy(storeId)) continue
      try {
        // oxlint-disable-next-line no-await-in-loop -- registrations take turns anyway
        await this.#serve(storeId)
      } catch (error) {
        diag.log({
          level: 'warn',
          area: marketplaces[market].area,
          operation: 'product-register',
          storeId,
          code: 'AUTO_FILL_FAILED',
          message: messageOf(error, '자동 채우기 실패'),
          cls: classifyFollowUp(error),
        })
      }
    }
  }

  /** Whether products are still to be registered before the store is as full as it should be. */
  readonly isIncomplete = async (storeId: string): Promise<boolean> => (await this.#missing(storeId)) > 0

  async #serve(storeId: string) {
    const { checkStatus, enrich, register } = this.deps
    if ((await checkStatus(storeId)).state !== 'logged-in') return
    await this.#finishCodes(storeId)
    await enrich(storeId)
    if (!this.#isOn(storeId)) return
    const count = Math.min(await this.#missing(storeId), MOST_PRODUCTS)
    if (count > 0 && this.#isOn(storeId)) await register(storeId, { count }, { automatic: true })
  }

  /** A person wants them, so it does not matter what is switched on. */
  async #finishCodes(storeId: string) {
    const { pendingCodes, capacity, register } = this.deps
    const ids = [...pendingCodes(storeId)]
    if (ids.length === 0 || this.#isStopped() || (await capacity(storeId)).room === 0) return
    await register(storeId, { ids }, { resumePreparation: true })
  }

  async #missing(storeId: string): Promise<number> {
    const { current, room } = await this.deps.capacity(storeId)
    // The seller may have changed it while the marketplace was asked.
    const setting = entryOf(this.deps.settings().autoFillStores, storeId)
    return setting?.enabled ? autoFillRoom(setting, current, room) : 0
  }

  #isOn(storeId: string): boolean {
    const settings = this.deps.settings()
    return isFilled(settings, storeId) && !isPaused(settings, storeId) && !this.#isStopped()
  }

  /** The marketplace has changed, and a person has to look first. */
  #isStopped = () => diag.blocked(marketplaces[this.deps.market].area, 'product-register')
}
