import { expect, test } from 'vitest'
import type { AutomationLeaseReply } from '../../../shared/market/automation-lease'
import type { LocalNotice } from '../../../shared/notices/notice-record'
import { fakeClock } from '../../base/fake-clock'
import { AutomationLeaseManager } from '../../market/automation-lease'
import { WorkPlace } from './work-place'

const MINUTE = 60_000

async function computer(reply: AutomationLeaseReply) {
  const clock = fakeClock()
  const state = { reply, hasLogin: true, released: 0, asked: 0, isAway: false }
  const answer = async () => {
    state.asked++
    if (state.isAway) throw new Error('offline')
    return state.reply
  }
  const lease = new AutomationLeaseManager({
    clock,
    label: '내 PC',
    claim: answer,
    heartbeat: answer,
    release: async () => state.released++,
  })
  const notices: LocalNotice[] = []
  const place = new WorkPlace({
    clock,
    lease,
    hasLogin: () => state.hasLogin,
    isDiskFull: () => false,
    connectionFault: () => undefined,
    notice: (batch) => notices.push(...batch),
  })
  await lease.start({ claim: false })
  const titles = () => notices.map(({ title }) => title)
  return { clock, state, lease, place, titles }
}

test('who is logged in nowhere gives the work back, and takes it again after a login', async () => {
  const { clock, state, lease, place, titles } = await computer({ owner: true })
  state.hasLogin = false
  await place.look()
  await clock.advance(9 * MINUTE)
  await place.look()
  expect([state.released, titles()]).toEqual([0, []])
  await clock.advance(MINUTE)
  state.reply = { owner: false }
  await place.look()
  expect([state.released, titles()]).toEqual([1, ['이 PC에서 자동 처리를 멈췄습니다']])
  expect(lease.automationOwner()).toBe(false)

  state.reply = { owner: true }
  state.hasLogin = true
  const { asked } = state
  await place.look()
  await place.look()
  expect([lease.automationOwner(), state.asked - asked]).toEqual([true, 1])
  await lease.stop()
})

test('the seller hears once that another computer has taken the work, and nothing of a sign-out', async () => {
  const { clock, state, lease, place, titles } = await computer({ owner: true })
  state.reply = { owner: false, ownerDeviceId: 'x', ownerLabel: '노트북' }
  await clock.advance(2 * MINUTE)
  expect(titles()).toEqual(['자동 처리를 노트북에서 맡았습니다'])
  await lease.claim()
  state.reply = { owner: true }
  await lease.heartbeat()
  await lease.stop()
  place.signedOut()
  expect(titles()).toHaveLength(1)
})

test('the seller hears once when the work has stood still for half an hour because nobody confirms it', async () => {
  const { clock, state, lease, place, titles } = await computer({ owner: true })
  const minutes = async (count: number) => {
    for (let minute = 0; minute < count; minute++) {
      await clock.advance(MINUTE)
      await place.look()
    }
  }
  state.isAway = true
  await minutes(25)
  state.isAway = false
  await minutes(2)
  state.isAway = true
  await minutes(25)
  expect(titles()).toEqual([])
  await minutes(40)
  expect(titles()).toEqual(['자동 처리가 멈춰 있습니다'])
  await lease.stop()
})

test('who has just given the work back is not told that the network is away', async () => {
  const { clock, state, lease, place, titles } = await computer({ owner: true })
  state.hasLogin = false
  await place.look()
  await clock.advance(10 * MINUTE)
  // Its answer comes while the work is given back.
  void lease.heartbeat()
  await place.look()
  state.reply = { owner: false }
  for (let minute = 0; minute < 40; minute++) {
    await clock.advance(MINUTE)
    await place.look()
  }
  expect(titles()).toEqual(['이 PC에서 자동 처리를 멈췄습니다'])
  await lease.stop()
})
