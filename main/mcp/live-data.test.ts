import { expect, test, vi } from 'vitest'
import { MINUTE, SECOND } from '../../shared/base/time'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { fakeClock } from '../base/fake-clock'
import { ProductOperations } from '../market/product-operations'
import type { AskedProductEdits } from '../market/products/asked-edits'
import type { McpDataSource } from './data-source'
import { liveData } from './live-data'
import { someSource } from './testing'

function someLife(snapshots: Partial<OrdersSnapshot>[], signedIn = true) {
  const clock = fakeClock()
  const productOperations = new ProductOperations()
  let now: Partial<OrdersSnapshot> = { running: false }
  let isBlocked = false
  const edits: AskedProductEdits = {
    async setPrices(storeId, code) {
      isBlocked = code === 'W000429'
      if (isBlocked) throw Object.assign(new Error('HTTP 429'), { status: 429 })
      return { productCode: storeId, state: 'applied', options: [] }
    },
    soldOut: () => Promise.reject(new Error('센터 오류')),
  }
  const storeSales = vi.fn<McpDataSource['storeSales']>(async (store) => ({ ...store, ok: false, error: '' }))
  const source = liveData({
    ...someSource(),
    storeSales,
    clock,
    signedIn: () => signedIn,
    collector: {
      getOrdersSnapshot: () => ({
        lookbackDays: 30,
        manualOnly: false,
        stores: [],
        orders: [],
        running: false,
        ...now,
      }),
      refreshOrders() {
        for (const [index, snapshot] of snapshots.entries()) {
          clock.after((index + 0.5) * SECOND, () => {
            now = snapshot
          })
        }
      },
      refreshStoreOrdersAndWait: async () => true,
    },
    listStores: async () => [
      { storeId: 'n', title: '하나', marketplaceType: 'naver' },
      { storeId: 'e', title: '둘', marketplaceType: 'st11' },
    ],
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- never asked here
    api: {} as Parameters<typeof liveData>[0]['api'],
    productOperations,
    edits: { naver: edits, toss: edits, st11: edits },
    assertOpen(market) {
      if (isBlocked) throw new Error(`${market}: 02:34까지 멈춤`)
    },
  })
  return { clock, source, productOperations, storeSales }
}

const store = (state: 'ok' | 'skipped' | 'logged-out') => ({ storeId: state, title: state, state })

test.each<[string, Partial<OrdersSnapshot>[], boolean]>([
  [
    'all stores were read',
    [{ running: true }, { collectedAt: 5, stores: [store('ok'), store('skipped')] }],
    true,
  ],
  [
    'one is logged out',
    [{ running: true }, { collectedAt: 5, stores: [store('ok'), store('logged-out')] }],
    false,
  ],
  ['the stores could not be listed', [{ running: true }, {}], false],
  ['it takes too long', [{ running: true }], false],
])('a new collection of all orders: %s', async (_case, snapshots, expected) => {
  const { clock, source } = someLife(snapshots)
  const done = source.refreshOrders()
  await clock.advance(2 * MINUTE)
  expect(await done).toBe(expected)
})

test('a change has the store to itself, and leaves it free again', async () => {
  const { source, productOperations } = someLife([])
  const [naver] = await source.productStores()
  if (!naver) throw new Error('No store')
  const end = productOperations.beginCenterProductOperation('n', 'register')
  await expect(source.setPrices(naver, 'W000001', [])).rejects.toThrow('상품 등록이 진행 중이라')
  end()
  const endChange = productOperations.beginCenterProductOperation('n', 'stock')
  const soldOut = source.soldOut(naver, 'W000001')
  endChange()
  await expect(soldOut).rejects.toThrow('센터 오류')
  expect(await source.setPrices(naver, 'W000001', [])).toMatchObject({ productCode: 'n' })
  // The marketplace wants a pause: all further changes hear the same, and none is sent.
  for (const code of ['W000429', 'W000001']) {
    await expect(source.setPrices(naver, code, [])).rejects.toThrow('naver: 02:34까지 멈춤')
  }
  expect(await source.salesStores()).toEqual([{ storeId: 'n', title: '하나', marketplace: 'naver' }])
})

test('sales that are being read are not read a second time', async () => {
  const { source, storeSales } = someLife([])
  const [store] = await source.salesStores()
  if (!store) throw new Error('No store')
  const period = { from: '2026-01-01', to: '2026-01-31' }
  const [first, again] = await Promise.all([
    source.storeSales(store, period),
    source.storeSales(store, period),
  ])
  expect([again === first, storeSales.mock.calls.length]).toEqual([true, 1])
  await source.storeSales(store, period)
  expect(storeSales).toHaveBeenCalledTimes(2)
})

test('nothing is collected or changed for somebody who has signed out', async () => {
  const { clock, source } = someLife([{ running: true }], false)
  const done = source.refreshOrders()
  await clock.advance(SECOND)
  expect(await done).toBe(false)
  const naver = { storeId: 'n', title: '하나', marketplace: 'naver' } as const
  await expect(source.setPrices(naver, 'W000001', [])).rejects.toThrow('로그아웃')
})
