import type { CatalogRow, RegisteredProducts } from './catalog'

/** For tests: a catalog that knows all products of its stores, from the first one that is added. */
export class FakeCatalog implements RegisteredProducts {
  readonly rows = new Map<string, Map<string, CatalogRow[]>>()

  readonly isBuilt = (storeId: string) => this.rows.has(storeId)
  readonly lookup = (storeId: string, itemKey: string) => {
    const store = this.rows.get(storeId)
    return store && (store.get(itemKey) ?? 'absent')
  }
  readonly isAbsent = (storeId: string, itemKey: string) => this.lookup(storeId, itemKey) === 'absent'
  readonly count = (storeId: string) => this.productIds(storeId)?.size
  readonly itemKeys = (storeId: string) => {
    const store = this.rows.get(storeId)
    return store && [...store.keys()]
  }
  readonly productIds = (storeId: string) => {
    const store = this.rows.get(storeId)
    return store && new Set([...store.values()].flat().map(({ id }) => id))
  }
  readonly add = (storeId: string, itemKey: string, row: CatalogRow) => {
    const store = this.rows.get(storeId) ?? new Map<string, CatalogRow[]>()
    this.rows.set(storeId, store.set(itemKey, [...(store.get(itemKey) ?? []), row]))
  }
  readonly removeIds = (storeId: string, ids: readonly string[]) => {
    for (const [itemKey, rows] of this.rows.get(storeId) ?? []) {
      const left = rows.filter(({ id }) => !ids.includes(id))
      if (left.length === 0) this.removeKey(storeId, itemKey)
      else this.rows.get(storeId)?.set(itemKey, left)
    }
  }
  readonly removeKey = (storeId: string, itemKey: string) => void this.rows.get(storeId)?.delete(itemKey)
}
