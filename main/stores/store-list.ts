import type { CollectorStore, Store } from '../../shared/stores/store-record'
import { supportsOrderProcessing } from '../../shared/stores/store-switches'
import { isAppManaged, marketOf, naverAccountIdOf } from '../../shared/stores/stores'
import type { MarketplaceType } from '../../shared/market/marketplace'
import type { KovelaApi } from '../account/kovela-api'
import { reportStray } from '../base/errors'
import { Emitter } from '../base/events'
import type { StoreMarketplaces } from './marketplaces'

interface StoreListDeps {
  api: Pick<KovelaApi, 'listStores'>
  marketplaces: StoreMarketplaces
  /** Looks again at the logins to which the new list may have given other stores. */
  reconcileSessions: () => Promise<void>
}

/**
 * The seller's stores as the backend told them last. The backend alone owns the list: nothing of it is kept in a file,
 * and everybody who needs a store's market or title asks here.
 */
export class StoreList {
  readonly #changed = new Emitter()
  #knownStores: readonly Store[] = []
  #byId: ReadonlyMap<string, Store> = new Map()
  #asked = 0
  #answered = 0

  constructor(private readonly deps: StoreListDeps) {}

  readonly onChanged = this.#changed.on

  /** Empty before the first answer and after a sign-out. */
  readonly knownStores = (): readonly Store[] => this.#knownStores

  /** Answers after a sign-out too: what still runs then must know whose store it works on. */
  readonly get = (storeId: string): Store | undefined => this.#byId.get(storeId)

  /** By store id. One that was never listed counts as a SmartStore. */
  readonly storeMarkets = (storeId: string): MarketplaceType => marketOf(this.get(storeId))

  /** Asks the backend. An answer that a later one has overtaken changes nothing here. */
  readonly listStoresWithAccounts = async (): Promise<Store[]> => {
    const turn = ++this.#asked
    const stores = await this.deps.api.listStores()
    if (turn < this.#answered) return stores
    this.#answered = turn
    this.#knownStores = stores
    this.#byId = new Map(stores.filter(({ storeId }) => storeId).map((store) => [store.storeId, store]))
    await this.#tellMarkets(stores)
    this.#changed.emit()
    return stores
  }

  /** A marketplace that cannot write down its logins keeps nobody from the list: that would stop all collecting. */
  async #tellMarkets(stores: readonly Store[]) {
    for (const market of Object.values(this.deps.marketplaces)) {
      try {
        market.setStores(stores)
      } catch (error) {
        reportStray(error)
      }
    }
    await this.deps.reconcileSessions().catch(reportStray)
  }

  /** Our stores as the collectors read them, fresh from the backend. */
  readonly collectorStores = async (): Promise<CollectorStore[]> => {
    const stores = await this.listStoresWithAccounts()
    return stores.filter(isCollected).map(collectorStore)
  }

  /** The store was deleted. */
  remove(storeId: string) {
    this.#byId = new Map([...this.#byId].filter(([id]) => id !== storeId))
    this.#show(this.#knownStores.filter((store) => store.storeId !== storeId))
  }

  signedOut() {
    this.#show([])
  }

  #show(stores: readonly Store[]) {
    // What is still being asked was asked before.
    this.#answered = ++this.#asked
    this.#knownStores = stores
    this.#changed.emit()
  }
}

export const isOurs = (store: Store): boolean => isAppManaged(store) && Boolean(store.storeId)

/** The application reads its orders, and looks after its login. */
export const isCollected = (store: Store): boolean =>
  isOurs(store) && supportsOrderProcessing({ marketplaceType: marketOf(store) })

const collectorStore = (store: Store): CollectorStore => ({
  storeId: store.storeId,
  title: store.title,
  status: store.status,
  marketplaceType: marketOf(store),
  accountId: naverAccountIdOf(store),
  ownerclanUserName: store.ownerclanUserName,
  ownerclanPassword: store.ownerclanPassword,
})
