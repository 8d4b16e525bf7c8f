import { expect, onTestFinished, test, vi } from 'vitest'
import { HOUR } from '../../shared/base/time'
import { tossStore } from '../../stand-ins/seed'
import { SimulatedTime } from '../simulated/time'
import { Seller } from './seller'
import { Wellness } from './wellness'
import { openWorld } from './world'

test.each(['off', 'asleep'] as const)('what is due while the computer is %s is done later', async (away) => {
  const time = new SimulatedTime(Date.now())
  const world = openWorld(1, time, () => {})
  const seller = new Seller(world, new Wellness(world))
  const { computer } = seller
  onTestFinished(() => computer.throwAway())
  const state = vi.spyOn(computer, 'state', 'get').mockReturnValue(away)
  const call = vi.spyOn(computer, 'call').mockResolvedValue({ autoOrderStores: {} })
  const switched = seller.switchAutoOrder(tossStore.storeId, true)
  await time.pass(9 * HOUR)
  expect(call).not.toHaveBeenCalled()
  state.mockReturnValue('on')
  await time.pass(HOUR)
  await switched
  const setting = expect.objectContaining({ enabled: true })
  expect(call).toHaveBeenCalledWith('app:setSettings', { autoOrderStores: { [tossStore.storeId]: setting } })
})

test('whoever lent the computer takes it back once the backend is there again', async () => {
  const time = new SimulatedTime(Date.now())
  const world = openWorld(1, time, () => {})
  const seller = new Seller(world, new Wellness(world))
  const { computer } = seller
  onTestFinished(() => computer.throwAway())
  vi.spyOn(computer, 'state', 'get').mockReturnValue('on')
  const call = vi.spyOn(computer, 'call').mockRejectedValue(new Error('The backend is away'))
  const { isIn, giveBack } = await seller.lend()
  await giveBack()
  expect([isIn, seller.hasLent]).toEqual([false, true])
  call.mockResolvedValue({})
  await time.pass(HOUR)
  expect(seller.hasLent).toBe(false)
})
