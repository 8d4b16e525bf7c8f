import { once } from 'node:events'
import { createServer as createHttpServer } from 'node:http'
import { type Server, createServer } from 'node:net'
import { Readable } from 'node:stream'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type FakeServer, Site, json, noContent, redirect, startFakeServer } from '../../stand-ins/server'
import { systemClock } from './clock'
import { HttpClient } from './http-client'
import { Sockets } from './sockets'

const api = new Site('api.example')
api.on('GET /big', () => json('x'.repeat(2000)))
api.on('GET /moved', () => redirect('https://elsewhere.example/'))
api.on('GET /moved-here', () => redirect('/big'))
api.on('PUT /files/:id', () => noContent())
api.on('POST /orders', ({ body }) => json({ got: body }, 201))

/**
 * The address is passed as a function because `server` is assigned only in `beforeAll`, after this
 * line has run.
 */
const client = new HttpClient({ clock: systemClock, connection: new Sockets(() => server.address) })
const post = { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{"name":"사과"}' }
let server: FakeServer

/**
 * Makes a new signal for each call, since the five seconds count from its creation.
 */
const withLimit = () => ({ signal: AbortSignal.timeout(5000) })
/**
 * `address()` may also return null or a string. `Object` makes the access to `port` harmless then,
 * and the result is NaN.
 */
const portOf = (listening: Server) => Number(Object(listening.address()).port)

beforeAll(async () => {
  server = await startFakeServer([api])
})
// All tests share `api`. Without this, a planned failure could reach the next test, and counts
// like `toHaveLength(1)` would include earlier calls.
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
  // A lost answer does not tell whether the order was taken, so a repeated POST could place it
  // twice. One recorded call shows that the client leaves this decision to its caller.
  expect(api.calls('POST /orders')).toHaveLength(1)
})

test('an abort rejects with its own reason and ends the connection', async () => {
  api.fail('POST /orders', { ending: 'headers-then-silence' })
  const stop = new AbortController()
  const call = client.send('https://api.example/orders', { ...post, timeoutMs: 5000, signal: stop.signal })
  // Waits until the server has the request, so that the abort meets a call under way and not one
  // that is still to be sent.
  await api.arrived('POST /orders')
  const reason = new Error('the person left')
  stop.abort(reason)
  await expect(call).rejects.toBe(reason)
})

test('an answer over the limit is refused', async () => {
  // The answer holds 2000 letters, twice what this call allows.
  const call = client.send('https://api.example/big', { timeoutMs: 5000, maxBytes: 1000 })
  await expect(call).rejects.toMatchObject({ code: 'ANSWER_TOO_LARGE' })
})

test('the headers of a file come first, and who stops reading ends its transfer', async () => {
  api.fail('GET /big', { ending: 'headers-then-silence' })
  // Unlike `send`, `get` follows the redirect to `/big`. It resolves although the body never
  // comes, which shows that it waits for the headers only.
  const { status, body } = await client.get('https://api.example/moved-here', withLimit())
  expect([status, api.calls('GET /big')[0]?.endedAt]).toEqual([200, undefined])
  body.destroy()
  // The server hears of the closed connection a little later, so the test has to ask repeatedly.
  await expect.poll(() => api.calls('GET /big')[0]?.endedAt).toBeDefined()

  const stop = new AbortController()
  const stopped = await client.get('https://api.example/big', { signal: stop.signal })
  // Reading begins before the abort, so the error has to arrive through the stream. There it is an
  // `AbortError` with the reason as its `cause`, whereas `send` rejects with the reason itself.
  const read = stopped.body.toArray()
  stop.abort(new Error('the person left'))
  await expect(read).rejects.toMatchObject({ name: 'AbortError', cause: stop.signal.reason })
})

test('a file is stored as it is', async () => {
  // These bytes are not valid UTF-8. Had they passed through a string on the way, they would
  // arrive changed and the length would not be 4.
  const bytes = Uint8Array.of(0xff, 0xd8, 0, 0x80)
  const headers = { 'content-type': 'image/jpeg' }
  const put = (signal: AbortSignal) => client.put('https://api.example/files/1', bytes, { headers, signal })
  expect(await put(withLimit().signal)).toEqual({ status: 204 })
  const [call] = api.calls('PUT /files/:id')
  expect([call?.bytes, call?.headers]).toMatchObject([
    Buffer.from(bytes),
    { 'content-type': 'image/jpeg', 'content-length': '4' },
  ])
  const reason = new Error('too late')
  await expect(put(AbortSignal.abort(reason))).rejects.toBe(reason)
})

test('only pictures are read without https, and of those none without an end', async () => {
  const picture = Buffer.alloc(1024 * 1024, 'x')
  // Each path is one case. `/old-cup` names no content type and is still accepted, while `/login`
  // says that it is HTML and is refused. For `/gone` the status is told, but its HTML is not
  // handed on, hence the size 0.
  const shop = createHttpServer(({ url }, response) => {
    if (url === '/cup.jpg') response.setHeader('content-type', 'image/jpeg').end(picture)
    if (url === '/old-cup') response.end('x')
    if (url === '/gone') response.writeHead(404, { 'content-type': 'text/html' }).end('<p>')
    if (url === '/login') response.setHeader('content-type', 'text/html').end('<p>')
    if (url === '/moved') response.writeHead(301, { location: 'file:///etc/passwd' }).end()
    // Sends only headers that promise 33 MiB and no body, so the refusal can come only from the
    // announced length.
    if (url === '/announced') response.setHeader('content-length', 33 * picture.length).flushHeaders()
    // Sends the same 33 MiB without announcing a length, so the client can notice it only by
    // counting what arrives.
    if (url === '/endless') Readable.from(Array(33).fill(picture)).pipe(response)
  }).listen(0, '127.0.0.1')
  await once(shop, 'listening')
  const plain = new HttpClient({ clock: systemClock, connection: new Sockets() })
  const address = `http://127.0.0.1:${portOf(shop)}`
  const sizeOf = async (path: string) => {
    const { status, body } = await plain.get(address + path, withLimit())
    return [status, Buffer.concat(await body.toArray()).length]
  }
  expect(await sizeOf('/cup.jpg')).toEqual([200, picture.length])
  expect(await sizeOf('/old-cup')).toEqual([200, 1])
  expect(await sizeOf('/gone')).toEqual([404, 0])
  await expect(sizeOf('/login')).rejects.toMatchObject({ code: 'NO_PICTURE' })
  await expect(sizeOf('/moved')).rejects.toMatchObject({ code: 'NOT_SECURE' })
  await expect(sizeOf('/announced')).rejects.toMatchObject({ code: 'ANSWER_TOO_LARGE' })
  await expect(sizeOf('/endless')).rejects.toMatchObject({ code: 'ANSWER_TOO_LARGE' })
  // `get` has just accepted this very address. `send` refuses it, because the exception for plain
  // HTTP covers pictures only.
  const asked = plain.send(`${address}/cup.jpg`, { timeoutMs: 5000 })
  await expect(asked).rejects.toMatchObject({ code: 'NOT_SECURE' })
  // The answer to `/announced` was never finished, and `close` alone lets open connections live
  // on.
  shop.closeAllConnections()
  shop.close()
})

test('a development run reaches only the hosts that are served, and trusts only their certificate', async () => {
  await expect(client.send('https://other.example/', { timeoutMs: 5000 })).rejects.toMatchObject({
    code: 'HOST_NOT_SERVED',
  })
  const stranger = new HttpClient({ clock: systemClock, connection: new Sockets() })
  await expect(
    stranger.send(`https://127.0.0.1:${server.address.port}/`, { timeoutMs: 5000 }),
  ).rejects.toMatchObject({ code: 'DEPTH_ZERO_SELF_SIGNED_CERT', cls: 'network' })
  stranger.stop()
})

test('a port that nobody listens on is told by the system code', async () => {
  // Port 0 lets the system choose a free port. Closing the server again gives a port on which
  // nobody listens, without guessing a number.
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  // Has to be read before `close`, after which the server has no address any more.
  const address = `https://127.0.0.1:${portOf(server)}/`
  server.close()
  await once(server, 'close')
  const plain = new HttpClient({ clock: systemClock, connection: new Sockets() })
  const call = plain.send(address, { timeoutMs: 5000 })
  await expect(call).rejects.toMatchObject({ code: 'ECONNREFUSED', cls: 'network' })
})
