import { expect, test } from 'vitest'
import { handlersOf } from './room-handlers'

test('rooms share a namespace, but never a call', () => {
  const updates = { handlers: { kakao: { status: () => ({ available: false }) } } }
  const stop = { handlers: { login: { stop() {} } } }
  expect(Object.keys(handlersOf(updates, stop))).toEqual(['kakao', 'login'])
  expect(() => handlersOf(updates, stop, updates)).toThrow('Two rooms handle kakao.status')
})
