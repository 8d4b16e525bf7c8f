import { isCalled, looseTitle } from '../../shared/stores/stores'
import type { McpDataSource, ProductStore } from './data-source'

type NamedStore = Pick<ProductStore, 'storeId' | 'title'> & Partial<ProductStore>

const describeStores = (stores: readonly NamedStore[]) =>
  stores
    .map(
      ({ title, storeId, marketplace }) => `${title}(${[storeId, marketplace].filter(Boolean).join(', ')})`,
    )
    .join(', ')

/** Throws a refusal unless exactly one store is meant: sellers give their shops on all marketplaces the same name. */
function theStore<Store extends NamedStore>(
  stores: readonly Store[],
  key: string,
  unknown = `'${key}' 스토어를 찾지 못했습니다. 스토어: ${describeStores(stores)}`,
): Store {
  const byId = stores.find(({ storeId }) => storeId === key.trim())
  if (byId) return byId
  const [found, ...others] = stores.filter((store) => isCalled(store, key))
  if (found === undefined) throw new Error(unknown)
  if (others.length > 0) {
    const named = describeStores([found, ...others])
    throw new Error(`'${key}' 이름의 스토어가 여러 개입니다. 스토어 id 로 지정하세요. 스토어: ${named}`)
  }
  return found
}

export async function findStore({ productStores }: McpDataSource, key: string): Promise<ProductStore> {
  const stores = await productStores()
  if (stores.length === 0) throw new Error('앱에서 관리하는 판매 스토어가 없습니다.')
  return theStore(stores, key)
}

/**
 * The id of a store whose data we have. An agent that names it wrongly would take the empty answer for a store without
 * orders.
 */
export function collectedStoreId({ orders, storeMeta }: McpDataSource, key: string): string {
  const { stores, collectedAt } = orders()
  const id = key.trim()
  // Before the first collection the answer itself says that nothing is known.
  if (id === '' || stores.length === 0 || storeMeta(id).marketplaceType !== undefined) return id
  // After the start the stores come one after another.
  const notYet = `'${key}' 스토어는 아직 수집하지 않았습니다. 잠시 후 다시 조회하세요.`
  const named = stores.map((store) => ({
    storeId: store.storeId,
    title: store.title,
    marketplace: storeMeta(store.storeId).marketplaceType,
  }))
  return theStore(named, key, collectedAt === undefined ? notYet : undefined).storeId
}

/** Reading harms nothing, so a name may mean several stores. */
export async function tossStores({ productStores }: McpDataSource, key = ''): Promise<ProductStore[]> {
  const stores = (await productStores()).filter(({ marketplace }) => marketplace === 'toss')
  const wanted = looseTitle(key)
  const found = stores.filter(
    (store) => wanted === '' || store.storeId === key.trim() || isCalled(store, key),
  )
  if (found.length > 0) return found
  if (stores.length === 0) throw new Error('앱에서 관리하는 토스 스토어가 없습니다.')
  const titles = stores.map(({ title }) => title).join(', ')
  throw new Error(`'${key}' 토스 스토어를 찾지 못했습니다. 토스 스토어: ${titles}`)
}
