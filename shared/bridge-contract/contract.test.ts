import { expect, test } from 'vitest'
import { eventChannels, requestChannels } from '.'

test('no two calls or events share a channel', () => {
  const channels = requestChannels.map(({ channel }) => channel)
  expect(new Set(channels).size).toBe(channels.length)
  expect(new Set(eventChannels).size).toBe(eventChannels.length)
})
