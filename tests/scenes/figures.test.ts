import { expect } from 'vitest'
import { orderStatusCounts } from '../../shared/orders/order-status'
import { scene } from './scene'

scene(
  'returns that 11번가 only counts stay counted while it doesn’t tell their number',
  async ({ shop, seller, collect, restart, world: { time, st11 } }) => {
    const order = shop('st11').order()
    const returns = async () => {
      await collect()
      return orderStatusCounts(await seller.orders.get(), [], shop('st11').storeId).return
    }
    const before = (await returns()) ?? 0
    Object.assign(order, { status: 'DELIVERED', claim: 'RETURN_REQUEST', claimedAt: time.now() })
    expect(await returns()).toBe(before + 1)
    st11.apis.fail('GET /my11st/seller/claim/counts', { status: 500 })
    expect(await returns()).toBe(before + 1)
    await restart()
    expect(await returns()).toBeUndefined()
  },
)
