import { expect, test } from 'vitest'
import type { StoreCollection } from '../../shared/orders/snapshot'
import { fakeClock } from '../base/fake-clock'
import { UnreadStores } from './unread-stores'

const HOUR = 3_600_000

test('whoever must read all stores tells once which it cannot', async () => {
  const clock = fakeClock()
  const told: string[] = []
  const state = { automationOwner: false }
  const unread = new UnreadStores({
    clock,
    automationOwner: () => state.automationOwner,
    hasAccount: (storeId) => storeId === 'lost',
    isHeld: (storeId) => storeId === 'left',
    notice: (notices) => told.push(...notices.map(({ body }) => body.replaceAll(/: [^·]*/g, ' ').trim())),
  })
  const look = (states: Record<string, StoreCollection['state']>) =>
    unread.look({
      stores: Object.entries(states).map(([id, one]) => ({ storeId: id, title: id, state: one })),
    })
  const states = {
    lost: 'logged-out',
    left: 'logged-out',
    never: 'logged-out',
    stranger: 'wrong-account',
  } as const

  look(states)
  expect(told).toEqual([])
  state.automationOwner = true
  look({ ...states, broken: 'error' })
  look({ ...states, broken: 'error' })
  expect(told).toEqual(['never · stranger'])
  await clock.advance(2 * HOUR)
  look({ ...states, broken: 'error', fine: 'ok' })
  expect(told).toEqual(['never · stranger', 'broken'])
  look({ never: 'ok' })
  look({ never: 'logged-out' })
  expect(told).toHaveLength(3)
})
