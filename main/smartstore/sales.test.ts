import { afterAll, beforeAll, expect, test } from 'vitest'
import { DAY, koreanDay } from '../../shared/base/time'
import { addDays } from '../../shared/sales/period'
import { stores } from '../../stand-ins/seed'
import { centerSetup } from '../../tools/testing/center-setup'
import { naverSales } from './sales'

const [{ storeId }] = stores
let setup: Awaited<ReturnType<typeof centerSetup>>
beforeAll(async () => {
  setup = await centerSetup()
})
afterAll(() => setup.close())

test('the sales of a store are read up to the day that the center has counted', async () => {
  const read = naverSales(setup.withCenterSession)
  const today = koreanDay(Date.now())
  const yesterday = koreanDay(Date.now() - DAY)
  const from = addDays(today, -40)
  const sales = await read(storeId, { from, to: today })
  expect(sales).toMatchObject({ period: { from, to: yesterday }, dataThrough: yesterday })
  expect(sales.orderCount).toBeGreaterThan(0)
  expect(sales.netSalesAmount).toBe(sales.salesAmount - sales.refundAmount)

  await expect(read(storeId, { from: today, to: today })).rejects.toThrow('아직 집계 전 기간입니다.')
  const refusal = { status: 400, body: { message: '보관 기간이 지났습니다.' } }
  setup.center.fail('POST /api/v1/seller-insight/store-analytics/metrics/query', refusal)
  await expect(read(storeId, { from, to: today })).rejects.toThrow('보관 기간이 지났습니다.')
})
