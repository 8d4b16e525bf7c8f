import type { PreparedProduct } from '../../../../shared/products/prepared-product'
import { emptyResult, type RegistrationResult } from '../../../../shared/products/registration-record'
import { chooseFromPool, type PoolChoiceDeps } from './pool-choice'
import type { RegistrationPreview, RegistrationRun } from './registration'

/** For tests: a pool that has these products, and prepares no others. */
export const poolWith = (products: () => readonly PreparedProduct[]): PoolChoiceDeps => ({
  api: {
    randomProducts: async (count) => ({ items: products().slice(0, count) }),
    productsByIds: async (ids) => ({ items: products().filter(({ productId }) => ids.includes(productId)) }),
  },
  prepareProducts: async () => [],
})

/** For tests of marketplaces that choose their products in their own way. */
export const emptyPool = { ...poolWith(() => []), codes: { get: () => [], keep() {}, fail() {}, drop() {} } }

type Asked = Pick<RegistrationRun, 'storeId' | 'store' | 'request'>

/** For tests: a registration that may always go on. */
export function fakeRun(
  run: Asked & Partial<RegistrationRun>,
  pool: PoolChoiceDeps = emptyPool,
): RegistrationRun & { result: RegistrationResult } {
  const result = emptyResult()
  return {
    options: {},
    result,
    choose: (refusals) => chooseFromPool(pool, { ...run, result, refusals }),
    report() {},
    guard() {},
    ready: async () => {},
    idle: async () => {},
    ...run,
  }
}

/** For tests: a look at products that could be registered. */
export function fakePreview(store: Asked['store'], count: number, pool: PoolChoiceDeps): RegistrationPreview {
  const request = { count }
  const { choose, result } = fakeRun({ storeId: store.storeId, store, request }, pool)
  return { store, request, choose, excluded: result.excluded }
}
