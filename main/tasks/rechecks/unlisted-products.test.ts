import { expect, test } from 'vitest'
import { DAY } from '../../../shared/base/time'
import type { Store } from '../../../shared/stores/store-record'
import { fakeClock } from '../../base/fake-clock'
import { UnlistedProducts } from './unlisted-products'

test('a store that is busy is asked later, and the others not once more', async () => {
  const clock = fakeClock(0)
  const busy = new Set(['a', 'c'])
  const asked: string[] = []
  const targets = ['a', 'b', 'c'].map((storeId): Store => ({ storeId, title: storeId, managedBy: 'app' }))
  const products = new UnlistedProducts({
    clock,
    listStores: async () => targets,
    loggedIn: async () => true,
    center: {
      busy: (storeId) => (busy.has(storeId) ? '상품 등록이 진행 중입니다' : undefined),
      async findMany(storeId, itemKeys) {
        asked.push(`${storeId} ${itemKeys.join()}`)
        return new Map()
      },
    },
    catalog: { isAbsent: () => true, add() {} },
  })
  products.note({ itemKey: 'W000001', targets })
  await products.check()
  expect(asked.splice(0)).toEqual(['b W000001'])
  busy.delete('a')
  products.note({ itemKey: 'W000002', targets })
  await products.check()
  expect(asked.splice(0)).toEqual(['a W000001,W000002', 'b W000002'])
  // The nightly check of the catalog has found them by now.
  await clock.advance(DAY)
  await products.check()
  busy.clear()
  await products.check()
  expect(asked).toEqual([])
})
