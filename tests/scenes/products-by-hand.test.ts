import { expect } from 'vitest'
import { HOUR, MINUTE } from '../../shared/base/time'
import { marketAreas as markets } from '../../shared/market/marketplace'
import { scene } from './scene'

scene(
  'a sale that the seller has stopped stays so whatever the supplier tells, one that we have stopped goes on',
  async ({ shop, seller, supplier, pass }) => {
    await seller.actions.registerByOwnerclanCodes(shop('st11').storeId, ['WN00010', 'WN00011'])
    await pass(20 * MINUTE)
    const goods = markets.map((market) => {
      const { product, order, look, stopSale } = shop(market)
      const [stopped, soldOut] = [product(), product()]
      // What has never sold is deleted with the supplier's.
      for (const one of [stopped, soldOut]) order(one)
      stopSale(stopped)
      return { market, look, stopped, soldOut }
    })
    await pass(HOUR)
    for (const { soldOut } of goods) supplier.sellsOut(soldOut, 2 * HOUR)
    await pass(HOUR)
    for (const { market, look, soldOut } of goods) expect(look(soldOut)?.state, market).not.toBe('on sale')
    await pass(HOUR)
    for (const { stopped, soldOut } of goods) {
      for (const one of [stopped, soldOut]) supplier.changesPrice(one, 1.2)
    }
    await pass(HOUR)
    for (const { market, look, stopped, soldOut } of goods) {
      expect(look(stopped)?.state, market).toBe('other')
      expect(look(soldOut)?.state, market).toBe('on sale')
    }
    for (const { stopped } of goods) supplier.sellsOut(stopped, 2 * HOUR)
    await pass(3 * HOUR)
    for (const { market, look, stopped } of goods) expect(look(stopped)?.state, market).toBe('other')
  },
)

scene('a shop that its seller closes in the center is opened again by nobody else', async (day) => {
  const { shop, seller, restart, pass, told } = day
  const { storeId, listings, stopSale } = shop('smartstore')
  const sold = () => listings().filter(({ state }) => state === 'on sale')
  const fill = { enabled: true, mode: 'count', count: listings().length } as const
  await seller.app.setSettings({ autoFillStores: { [storeId]: fill } })
  await pass(90 * MINUTE)
  sold().forEach(stopSale)
  await restart()
  // A busy center may count none, too.
  await pass(5 * HOUR)
  expect(sold()).toEqual([])
  expect((await told()).filter((text) => text.startsWith('자동 채우기를 일시 중지'))).toHaveLength(1)
  // Whoever goes on wants new ones.
  await seller.app.setSettings({ autoFillPaused: { [storeId]: false } })
  await pass(3 * HOUR)
  expect(sold().length).toBeGreaterThan(0)
})

scene('no products are exchanged in a shop that its seller has closed', async (day) => {
  const { shop, seller, pass, told } = day
  const { storeId, listings, stopSale } = shop('toss')
  const autoRotateStores = { [storeId]: { enabled: true, intervalDays: 1, count: 5 } }
  await seller.app.setSettings({ autoRotateStores })
  const sold = () => listings().filter(({ state }) => state === 'on sale')
  await pass(6 * HOUR)
  sold().forEach(stopSale)
  // Until the morning.
  await pass(16 * HOUR)
  expect(sold()).toEqual([])
  expect((await told()).filter((text) => text.startsWith('자동 채우기를 일시 중지'))).toHaveLength(1)
})
