import type { CollectorStore } from '../../../shared/stores/store-record'
import { WORK_PAGE } from '../hosts'

let listStores: () => Promise<readonly CollectorStore[]> = async () => []
let workPage = WORK_PAGE

/** `list` reads the stores anew at each call, so that work never uses a store as it was. */
export function configureOrderCollector(list: typeof listStores, pageUrl = WORK_PAGE) {
  listStores = list
  workPage = pageUrl
}

/** The store that work is asked for, and the page to do it on. */
export async function getOrderCollectorContext(
  storeId: string,
): Promise<{ store: CollectorStore; pageUrl: string }> {
  const store = (await listStores()).find((known) => known.storeId === storeId)
  if (store === undefined) throw new Error('스토어를 찾을 수 없습니다.')
  return { store, pageUrl: workPage }
}

/** Where collections begin. */
export const collectionPage = (): string => workPage
