import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { eventChannels, type KovelaBridge, requestChannels } from '../shared/bridge-contract'
import text from './bridge?text'

/** A page in which the bridge has run as the main window runs it. */
function page() {
  const sent: [string, unknown[]][] = []
  const listeners = new Set<{ channel: string; listener: (payload?: unknown) => void }>()
  const transport = {
    call: async (channel: string, args: unknown[]) => {
      sent.push([channel, [...args]])
      return { ok: true }
    },
    listen: (channel: string, listener: () => void) => {
      const entry = { channel, listener }
      listeners.add(entry)
      return () => listeners.delete(entry)
    },
  }
  const scope: { transport: unknown; kovela?: KovelaBridge } = { transport }
  runInNewContext(`${text}.expose(transport, 'linux')`, scope)
  const emit = (channel: string, payload?: unknown) => {
    for (const entry of listeners) if (entry.channel === channel) entry.listener(payload)
  }
  if (scope.kovela === undefined) throw new Error('The page has no bridge.')
  return { kovela: scope.kovela, scope, sent, listeners, emit }
}

test('every method uses its own channel, and the page can change none', () => {
  const { kovela, scope, sent, listeners } = page()
  for (const [space, methods] of Object.entries(kovela)) {
    if (space === 'platform') continue
    expect(Object.isFrozen(methods)).toBe(true)
    for (const method of Object.values(methods)) method(() => {})
  }
  expect(sent.map(([channel]) => channel)).toEqual(requestChannels.map(({ channel }) => channel))
  expect([...listeners].map(({ channel }) => channel)).toEqual(eventChannels)
  expect(sent.length).toBeGreaterThan(100)
  expect(eventChannels.length).toBeGreaterThan(10)

  runInNewContext('kovela = undefined; kovela.app = {}; kovela.app.copyText = undefined', scope)
  expect(scope.kovela?.platform).toBe('linux')
  expect(scope.kovela?.app.copyText).toBe(kovela.app.copyText)
})

test('arguments arrive as they were given, on the two channels with another name too', async () => {
  const { kovela, sent } = page()
  await kovela.actions.placeOwnerclanOrder('store', '1', ['2'], { confirmDuplicate: true })
  await kovela.inquiries.answerInquiry('key', '안녕하세요', undefined)
  await kovela.loginAlerts.get()
  expect(sent).toEqual([
    ['actions:placeOwnerclanOrder', ['store', '1', ['2'], { confirmDuplicate: true }]],
    ['inquiries:answer', ['key', '안녕하세요']],
    ['login:alerts', []],
  ])
})

test('each subscription is its own, and a notice leads to known views only', () => {
  const { kovela, emit } = page()
  const heard: unknown[][] = []
  const listener = (...payload: unknown[]) => void heard.push(payload)
  const leave = kovela.auth.onExpired(listener)
  kovela.auth.onExpired(listener)
  emit('auth:expired')
  leave()
  leave()
  emit('auth:expired')
  expect(heard.splice(0)).toEqual([[], [], []])

  kovela.app.onNavigate(listener)
  for (const view of ['orders', undefined, 'oc-missing']) emit('app:navigate', view)
  expect(heard).toEqual([['oc-missing']])
})
