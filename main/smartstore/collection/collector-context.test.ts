import { expect, test } from 'vitest'
import { configureOrderCollector, getOrderCollectorContext } from './collector-context'

const store = { storeId: 's1', title: '가게', marketplaceType: 'naver' } as const

test('knows the stores as they are now', async () => {
  const missing = { message: '스토어를 찾을 수 없습니다.' }
  await expect(getOrderCollectorContext('s1')).rejects.toMatchObject(missing)
  const stores = [store]
  configureOrderCollector(async () => stores, 'https://center.example/')
  expect(await getOrderCollectorContext('s1')).toEqual({ store, pageUrl: 'https://center.example/' })
  stores.pop()
  await expect(getOrderCollectorContext('s1')).rejects.toMatchObject(missing)
})
