import { areTexts } from '../../../shared/base/checks'
import type { Clock } from '../../base/clock'
import { keepState, type KeptState, savedMap, type StateFile } from '../../base/state-file'
import type { RegisteredProducts } from '../../market/products/catalog'
import { lookInFreeStores, type StoreLookDeps } from './free-stores'
import type { ProductRecheck } from './product-recheck'

interface OffSaleProductsDeps {
  clock: Clock
  /** `off-sale.json` */
  file: StateFile
}

interface CheckDeps extends StoreLookDeps {
  catalog: Pick<RegisteredProducts, 'isAbsent'>
  recheck: ProductRecheck['check']
}

/**
 * The products that were taken off sale and still stand in their stores, because the supplier has none or because their
 * higher price could not be saved. A person may put them on sale again, perhaps by saving an old edit page, and no notice
 * tells of that. So their stores are asked now and then, for a hundred with one request.
 */
export class OffSaleProducts {
  /** By store, the supplier's codes. */
  readonly #stores = new Map<string, Set<string>>()
  readonly #kept: KeptState

  constructor(deps: OffSaleProductsDeps) {
    this.#kept = keepState({
      ...deps,
      parse: (json) => savedMap(json, areTexts),
      take: (saved) => {
        for (const [storeId, codes] of saved) {
          this.#stores.set(storeId, new Set([...codes, ...(this.#stores.get(storeId) ?? [])]))
        }
      },
      content: () => Object.fromEntries([...this.#stores].map(([storeId, codes]) => [storeId, [...codes]])),
      forget: () => this.#stores.clear(),
    })
  }

  readonly note = (storeId: string, itemKey: string) => {
    const codes = this.#stores.get(storeId) ?? new Set()
    if (codes.has(itemKey)) return
    this.#stores.set(storeId, codes.add(itemKey))
    this.#kept.trySave()
  }

  /** It may be on sale. */
  readonly forget = (storeId: string, itemKey: string) => {
    if (this.#stores.get(storeId)?.delete(itemKey)) this.#kept.trySave()
  }

  /** Has those compared with the supplier that are on sale again. */
  readonly check = async ({ catalog, recheck, ...deps }: CheckDeps) => {
    const asked = { what: '품절된 상품이 다시 판매되고 있는지', codes: this.#stores }
    await lookInFreeStores(deps, asked, async (storeId, itemKeys) => {
      const found = await deps.center.findMany(storeId, itemKeys)
      for (const itemKey of itemKeys) {
        const rows = found.get(itemKey) ?? []
        const isOver = rows.some(({ status }) => status === 'SALE')
          ? await recheck({ storeId, itemKey })
          : rows.length === 0 && catalog.isAbsent(storeId, itemKey)
        // If the supplier still has none, the to-do brings it back here.
        if (isOver) this.forget(storeId, itemKey)
      }
    })
  }
}
