import { beforeEach, expect, test, vi } from 'vitest'
import type { PreparedProduct } from '../../../../shared/products/prepared-product'
import { emptyResult, type RegistrationResult } from '../../../../shared/products/registration-record'
import { preparedProduct } from '../../../../shared/products/testing'
import type { StoreSettingsView } from '../../../../shared/stores/store-record'
import { chooseFromPool } from './pool-choice'
import type { PrepareProducts } from '../preparation'

const store: StoreSettingsView = {
  storeId: 's',
  title: '',
  marketplaceType: 'toss',
  hasOwnerclanPassword: true,
  credentials: {},
}
const code = (index: number) => `W${String(index).padStart(6, '0')}`
const codes = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => code(from + index))

let pool: PreparedProduct[]
let result: RegistrationResult
/** How many products the backend was asked for each time. */
let asked: number[]
const prepareProducts = vi.fn<PrepareProducts>()

beforeEach(() => {
  pool = codes(1, 400).map((productId) => preparedProduct({ productId }))
  result = emptyResult()
  asked = []
  prepareProducts
    .mockReset()
    .mockImplementation(async (ids) => ids.map((productId) => preparedProduct({ productId })))
})

async function choose(
  request: { count: number } | { ids: string[] },
  reasonOf: (product: PreparedProduct) => string | undefined = () => undefined,
  more: { resume?: true } = {},
) {
  const rounds: number[] = []
  const chosen = await chooseFromPool(
    {
      api: {
        randomProducts: async (count) => {
          asked.push(count)
          return { items: pool.splice(0, count) }
        },
        productsByIds: async (ids) => {
          asked.push(ids.length)
          return { items: pool.filter(({ productId }) => ids.includes(productId)) }
        },
      },
      prepareProducts,
    },
    {
      storeId: 's',
      store,
      result,
      ...more,
      request,
      refusals: async (products) => {
        rounds.push(products.length)
        return reasonOf
      },
    },
  )
  return { chosen: chosen.map(({ productId }) => productId), rounds }
}

test('a number of products is chosen in rounds, each product once', async () => {
  const [first] = pool
  if (first) pool.splice(3, 0, first)
  const { chosen, rounds } = await choose({ count: 4 }, ({ productId }) =>
    productId < code(5) ? '이미 등록된 상품입니다.' : undefined,
  )
  expect(chosen).toEqual(codes(5, 8))
  expect([asked, rounds]).toEqual([
    [6, 5],
    [5, 5],
  ])
  // Those after the last one are neither chosen nor left out.
  expect(result.excluded).toEqual(
    codes(1, 4).map((productId) => ({
      productId,
      productName: '캠핑 스텐 컵 300ml 2개',
      reason: '이미 등록된 상품입니다.',
    })),
  )
})

test('where nothing can be registered the pool is not read to the end', async () => {
  expect((await choose({ count: 80 }, () => '등록할 수 없습니다')).chosen).toEqual([])
  expect(asked).toEqual([100, 20, 100, 20, 100, 20, 100, 20, 100, 20])
})

test('named codes are chosen in one round, and what the pool has not ready is prepared', async () => {
  pool = [
    preparedProduct({ productId: code(1) }),
    preparedProduct({ productId: code(2), status: 'incomplete' }),
  ]
  const { chosen } = await choose({ ids: [...codes(1, 3), code(1)] })
  expect(chosen).toEqual([code(1), code(3), code(2)])
  expect(prepareProducts).toHaveBeenCalledExactlyOnceWith([code(3), code(2)], { storeId: 's', store, result })
  expect((await choose({ ids: codes(1, 150) }, () => 'x')).chosen).toEqual([])
  expect(asked).toEqual([3, 100, 50])
})

test('of the codes that an earlier run has left, only those that are not ready are prepared', async () => {
  pool = [preparedProduct({ productId: code(1) })]
  expect((await choose({ ids: codes(1, 2) }, undefined, { resume: true })).chosen).toEqual(codes(1, 2))
  expect(prepareProducts).toHaveBeenCalledExactlyOnceWith(
    codes(2, 2),
    expect.objectContaining({ resume: true }),
  )
})
