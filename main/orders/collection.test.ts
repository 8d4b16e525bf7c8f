import { afterAll, beforeAll, expect, test } from 'vitest'
import { until } from '../../tools/until'
import { stores } from '../../stand-ins/seed'
import { centerSetup, collectorStore } from '../../tools/testing/center-setup'
import { systemClock } from '../base/clock'
import { noProductNumbers } from '../market/orders/market-orders'
import { SmartstoreOrders } from '../smartstore/collection/store-collection'
import { OrderCollector } from './collector'
import { noSupplier } from './supplier'

let setup: Awaited<ReturnType<typeof centerSetup>>
beforeAll(async () => {
  setup = await centerSetup()
})
afterAll(() => setup.close())

test('the orders of all accounts arrive, and a change in the center with the next collection', async () => {
  const naver = new SmartstoreOrders({
    clock: systemClock,
    session: setup.session,
    center: setup.access,
    selfCheck: async () => {},
    productNumbers: noProductNumbers,
  })
  const collector = new OrderCollector({
    clock: systemClock,
    governor: setup.governor,
    listStores: async () => stores.map(collectorStore),
    markets: { naver, toss: naver, st11: naver },
    supplier: noSupplier,
    publish: () => {},
  })
  collector.start()
  // A purchase for a seller who has left ends with this. Nothing was read, so nobody may say that no order waits.
  const ended = new Promise<void>((resolve) => collector.onCollected(() => resolve()))
  collector.refreshStoreOrders(['store-of-another'])
  await ended
  expect(collector.getOrdersSnapshot().collectedAt).toBeUndefined()
  const collected = async () => {
    const before = collector.getOrdersSnapshot().collectedAt
    collector.refreshOrders()
    await until(() => {
      const { running, collectedAt } = collector.getOrdersSnapshot()
      return !running && collectedAt !== before
    })
    return collector.getOrdersSnapshot()
  }
  const first = await collected()
  expect(first.stores.map(({ storeId, state }) => [storeId, state])).toEqual(
    stores.map(({ storeId }) => [storeId, 'ok']),
  )
  const inCenter = stores.flatMap(({ naverAccountId }) => setup.orders.of(naverAccountId))
  expect(first.orders).toHaveLength(inCenter.length)

  const order = first.orders.find(({ category }) => category === '발송대기')!
  const { productOrderNo } = order
  setup.center.events.get('buyer-cancels')?.run({ productOrderNo })
  const second = await collected()
  expect(second.orders.find((line) => line.productOrderNo === productOrderNo)?.category).toBe('취소요청')
  collector.stop()
})
