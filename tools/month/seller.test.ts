import { expect, onTestFinished, test, vi } from 'vitest'
import { DAY, HOUR } from '../../shared/base/time'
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
  call.mockRejectedValueOnce(new Error('The disk is full'))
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

test('whoever waits for an answer hears that the power has failed', async () => {
  // On a busy machine the first import takes longer than a test's time limit.
  await import('../../main/app/assemble')
  const time = new SimulatedTime(Date.now())
  const world = openWorld(1, time, () => {})
  const { computer } = new Seller(world, new Wellness(world))
  onTestFinished(() => computer.throwAway())
  await computer.start()
  const answer = computer.call('auth:signIn', 'sora@sorashop.example', 'sora-kovela-1!', false)
  const quitting = computer.quit()
  computer.kill()
  await expect(answer).rejects.toThrow('ended')
  await quitting
  expect(computer.state).toBe('off')
}, 60_000)

test('a trouble at one marketplace is no excuse for the others', async () => {
  const time = new SimulatedTime(Date.now())
  const wellness = new Wellness(openWorld(1, time, () => {}))
  const over = wellness.trouble('a lost login', { market: 'toss' })
  await time.pass(HOUR)
  expect(([undefined, 'toss', 'st11'] as const).map(wellness.ms)).toEqual([0, 0, HOUR])
  over()
  await time.pass(2 * HOUR)
  expect(([undefined, 'toss', 'st11'] as const).map(wellness.ms)).toEqual([HOUR / 2, HOUR / 2, 3 * HOUR])
})

test('judges who wait for the end of a trouble are not silenced by one that never ends', async () => {
  const time = new SimulatedTime(Date.now())
  const wellness = new Wellness(openWorld(1, time, () => {}))
  const over = wellness.trouble('no network')
  wellness.trouble('no power')
  await time.pass(HOUR)
  over()
  expect([...wellness.judge()]).toEqual([])
  await time.pass(DAY)
  expect([...wellness.judge()].map(({ text }) => text)).toEqual(['this never ends: no power'])
})
