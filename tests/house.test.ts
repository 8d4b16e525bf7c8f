import { expect, test } from 'vitest'
import { eventChannels, requestChannels } from '../shared/bridge-contract'

test('every channel of the contract has a name of its own', () => {
  const channels = requestChannels.map(({ channel }) => channel)
  expect(new Set(channels).size).toBe(channels.length)
  expect(new Set(eventChannels).size).toBe(eventChannels.length)
})
