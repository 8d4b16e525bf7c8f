import { expect, test, vi } from 'vitest'
import type { IpcResult } from '../../shared/bridge-contract'
import type { OwnerclanPlaceResult } from '../../shared/ownerclan/order-results'
import { placedByHand } from './placed-by-hand'

test('a purchase by hand takes the order from the automatic ones, but never runs beside another', async () => {
  const done: IpcResult<OwnerclanPlaceResult> = { ok: true, data: { purchaseIds: ['A1'], cost: 9900 } }
  const place = vi.fn(async () => done)
  const manual = vi.fn()
  let busy = false
  const services = {
    ordering: { isBusy: () => busy },
    autoOrder: { run: async () => {}, stop() {}, manual },
  }
  const order: [string, string, string[]] = ['store', '1', ['11', '12']]
  expect(await placedByHand(services, place)(...order, { confirmDuplicate: false })).toBe(done)
  expect(manual).toHaveBeenCalledExactlyOnceWith({
    storeId: 'store',
    orderNo: '1',
    productOrderNos: ['11', '12'],
  })
  expect(place).toHaveBeenCalledExactlyOnceWith(...order, { confirmDuplicate: false })
  busy = true
  expect(await placedByHand(services, place)(...order)).toMatchObject({ error: { code: 'OC_BUSY' } })
  expect([manual, place].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
  // Where ordering could not start, `place` says so.
  await placedByHand({}, place)(...order)
  expect([manual, place].map(({ mock }) => mock.calls.length)).toEqual([1, 2])
})
