import { beforeEach, expect, test, vi } from 'vitest'
import { preparedProduct } from '../../../shared/products/testing'
import type { Store } from '../../../shared/stores/store-record'
import type { PreparationCenter, PrepareOwnerclanCodes } from '../../market/products/preparation'
import { prepareInBorrowedCenter } from './borrowed-center'

const store = { title: '', marketplaceType: 'st11', hasOwnerclanPassword: true, credentials: {} } as const
const center: PreparationCenter = {
  categoryRestrictions: async () => ({}),
  categoryAttributes: async () => [],
  recommendTags: async () => [],
}
const stores: Store[] = [
  { storeId: 'toss', title: '', managedBy: 'app', marketplaceType: 'toss' },
  { storeId: 'web', title: '' },
  { storeId: 'out', title: '', managedBy: 'app' },
  { storeId: 'in', title: '', managedBy: 'app', marketplaceType: 'naver' },
]
let loggedIn: string[]
let lenders: string[]
const prepareOwnerclanCodes = vi.fn<PrepareOwnerclanCodes>()

beforeEach(() => {
  loggedIn = ['toss', 'web', 'in']
  lenders = []
  prepareOwnerclanCodes.mockReset().mockImplementation(async (codes, context) => {
    context.progress(1, 2)
    for (const productId of codes) {
      await context.register([preparedProduct({ productId })])
    }
  })
})

const prepare = () => {
  const result = { registered: [], failed: [], excluded: [] }
  const products = prepareInBorrowedCenter({
    listStores: async () => stores,
    checkStatus: async (storeId) => ({ state: loggedIn.includes(storeId) ? 'logged-in' : 'logged-out' }),
    withCenter: (storeId, work) => {
      lenders.push(storeId)
      return work(center)
    },
    prepareOwnerclanCodes,
  })(['W000001', 'W000002'], { storeId: 'own', store: { ...store, storeId: 'own' }, result })
  return products.then((ready) => ({ ready: ready.map(({ productId }) => productId), result }))
}

test('products are prepared in the center of a SmartStore store that is logged in, for the own store', async () => {
  expect((await prepare()).ready).toEqual(['W000001', 'W000002'])
  expect(lenders).toEqual(['in'])
  expect(prepareOwnerclanCodes.mock.calls[0]?.[1]).toMatchObject({ storeId: 'own', center })
})

test('without such a store the products are left out, and the seller is told why', async () => {
  loggedIn = []
  const reason = '상품 준비에 스마트스토어 로그인이 필요합니다'
  expect(await prepare()).toMatchObject({
    ready: [],
    result: { excluded: [{ productId: 'W000001', reason }, { reason }] },
  })
  expect(prepareOwnerclanCodes).not.toHaveBeenCalled()
})
