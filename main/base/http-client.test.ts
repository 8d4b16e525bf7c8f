import { createServer } from 'node:net'
import { once } from 'node:events'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type FakeServer, Site, json, redirect, startFakeServer } from '../../stand-ins/server'
import { systemClock } from './clock'
import { HttpClient } from './http-client'

const api = new Site('api.example')
api.on('GET /big', () => json('x'.repeat(2000)))
api.on('GET /moved', () => redirect('https://elsewhere.example/'))
api.on('POST /orders', ({ body }) => json({ got: body }, 201))

const client = new HttpClient({ clock: systemClock })
const post = { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{"name":"사과"}' }
let server: FakeServer

beforeAll(async () => {
  server = await startFakeServer([api])
  client.route(server.address)
})
afterEach(() => {
  api.clearFailures()
  api.forgetCalls()
})
afterAll(async () => {
  client.stop()
  await server.stop()
})

test('any status is an answer, and a redirect is told, not followed', async () => {
  const answer = await client.send('https://api.example/orders?x=1', { ...post, timeoutMs: 5000 })
  expect(answer).toMatchObject({ status: 201, text: '{"got":{"name":"사과"}}' })
  expect(answer.headers['content-type']).toContain('json')
  expect(api.calls('POST /orders')[0]?.query).toEqual({ x: '1' })
  expect(await client.send('https://api.example/moved', { timeoutMs: 5000 })).toMatchObject({
    status: 302,
    headers: { location: 'https://elsewhere.example/' },
  })
})

test.each([
  { failure: { ending: 'silence' }, code: 'TIMEOUT', cls: 'upstream' },
  { failure: { ending: 'headers-then-silence' }, code: 'TIMEOUT', cls: 'upstream' },
  { failure: { ending: 'dropped' }, code: 'ECONNRESET', cls: 'network' },
] as const)('$failure.ending ends as $code and is not sent again', async ({ failure, code, cls }) => {
  api.fail('POST /orders', failure)
  const call = client.send('https://api.example/orders', { ...post, timeoutMs: 300 })
  await expect(call).rejects.toMatchObject({ code, cls })
  expect(api.calls('POST /orders')).toHaveLength(1)
})

test('an abort rejects with its own reason and ends the connection', async () => {
  api.fail('POST /orders', { ending: 'headers-then-silence' })
  const stop = new AbortController()
  const call = client.send('https://api.example/orders', { ...post, timeoutMs: 5000, signal: stop.signal })
  await api.arrived('POST /orders')
  const reason = new Error('the person left')
  stop.abort(reason)
  await expect(call).rejects.toBe(reason)
})

test('an answer over the limit is refused', async () => {
  const call = client.send('https://api.example/big', { timeoutMs: 5000, maxBytes: 1000 })
  await expect(call).rejects.toMatchObject({ code: 'ANSWER_TOO_LARGE' })
})

test('a development run reaches only the hosts that are served, and trusts only their certificate', async () => {
  await expect(client.send('https://other.example/', { timeoutMs: 5000 })).rejects.toMatchObject({
    code: 'HOST_NOT_SERVED',
  })
  const stranger = new HttpClient({ clock: systemClock })
  await expect(
    stranger.send(`https://127.0.0.1:${server.address.port}/`, { timeoutMs: 5000 }),
  ).rejects.toMatchObject({ code: 'DEPTH_ZERO_SELF_SIGNED_CERT', cls: 'network' })
  stranger.stop()
})

test('a port that nobody listens on is told by the system code', async () => {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = server.address()
  const port = typeof address === 'object' && address ? address.port : 0
  server.close()
  await once(server, 'close')
  const call = new HttpClient({ clock: systemClock }).send(`https://127.0.0.1:${port}/`, { timeoutMs: 5000 })
  await expect(call).rejects.toMatchObject({ code: 'ECONNREFUSED', cls: 'network' })
})
