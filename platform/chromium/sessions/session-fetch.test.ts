/*
 * Runs `ChromiumSession.fetch` through a browser against a small HTTP server on the loopback
 * address. All tests share one session, one server and one temporary data folder, which are torn
 * down at the end. The server answers by path and notes what reached it in `asked` and `hanging`,
 * so that tests can also check what happened on its side.
 */
import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { DesktopKeyStore } from '../../desktop/key-store'
import { testProcess } from '../test-process'
import { ChromiumSession } from './session'

const dataFolder = mkdtempSync(join(tmpdir(), 'session-fetch-'))
const browser = testProcess(join(dataFolder, 'browser'))
const keyStore = new DesktopKeyStore({ internalName: 'test', storeKey: randomBytes(32) })
const session = new ChromiumSession('persist:fetch', { dataFolder, browser, keyStore })

/**
 * A server that does not listen has the address null, and one on a pipe has a string; only the
 * object form carries a port.
 */
const portOf = (listening: Server) => {
  const address = listening.address()
  if (typeof address !== 'object' || address === null) throw new Error('Not listening')
  return address.port
}

const asked: string[] = []
let hanging: 'not asked' | 'asked' | 'ended' = 'not asked'
const server = createServer((request, response) => {
  asked.push(`${request.headers.host?.split(':')[0]} ${request.method} ${request.url}`)
  switch (request.url) {
    case '/hang':
      hanging = 'asked'
      // No response is ever sent here, so the closing socket is the only sign that the browser has
      // given up the request.
      request.socket.once('close', () => (hanging = 'ended'))
      return
    case '/elsewhere':
      // Status 307 keeps method and body, so a followed POST would arrive as a POST.
      response.writeHead(307, { location: `http://localhost:${portOf(server)}/other` }).end()
      return
    case '/moved':
      // The cookie is set by the redirect itself, so `/headers` shows whether the very next
      // request already carries it.
      response.writeHead(302, { location: '/headers', 'set-cookie': 'seen=1; SameSite=Strict' }).end()
      return
    case '/headers':
      response.setHeader('content-type', 'application/json')
      response.end(JSON.stringify(request.headers))
      return
    case '/page':
      response.setHeader('content-type', 'text/html')
      response.end()
      return
    case '/worker.js':
      response.setHeader('content-type', 'text/javascript')
      response.end(`
        addEventListener('install', () => skipWaiting())
        addEventListener('activate', (event) => event.waitUntil(clients.claim()))
        addEventListener('fetch', (event) => event.respondWith(new Response('from the worker')))
      `)
      return
    case undefined:
    default:
      // Any other path is an echo: the body comes back unchanged under the content type it was
      // sent with.
      response.writeHead(201, { 'content-type': request.headers['content-type'] ?? 'none', 'x-own': 'yes' })
      request.pipe(response)
  }
})
let origin = ''

beforeAll(async () => {
  // Port 0 lets the system pick a free one, so `origin` can be built only once the server listens.
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${portOf(server)}`
})
afterAll(async () => {
  // The browser goes first because its profile lies in the folder that is removed last. Open
  // connections are cut because `server.close` would otherwise wait for them.
  await browser.close()
  server.closeAllConnections()
  server.close()
  rmSync(dataFolder, { recursive: true, force: true })
})

it('sends own headers and cookies along a redirect on the same host', async () => {
  const headers = { Referer: `${origin}/orders`, Accept: 'application/json', 'X-Own': 'own' }
  const answer = await session.fetch(`${origin}/moved`, { headers })
  expect(answer).toMatchObject({ status: 200, url: `${origin}/headers`, redirectedTo: undefined })
  expect(answer.headers['content-type']).toBe('application/json')
  expect(answer.json()).toMatchObject({
    referer: `${origin}/orders`,
    accept: 'application/json',
    'x-own': 'own',
    cookie: 'seen=1',
  })
})

it('carries bytes both ways, whatever they are', async () => {
  // Random bytes are practically never valid UTF-8, so a detour through text anywhere on the way
  // would change them.
  const body = randomBytes(300_000)
  const answer = await session.fetch(`${origin}/echo`, {
    method: 'POST',
    headers: { 'content-type': 'application/zip' },
    body,
  })
  expect(answer.status).toBe(201)
  expect(answer.headers).toMatchObject({ 'content-type': 'application/zip', 'x-own': 'yes' })
  expect(Buffer.from(answer.bytes()).equals(body)).toBe(true)
  const text = await session.fetch(`${origin}/echo`, { method: 'PUT', body: '주문 "1"' })
  expect(text.text()).toBe('주문 "1"')
})

it('tells a redirect to another host and asks nothing there', async () => {
  for (const method of ['GET', 'POST']) {
    const headers = { 'content-type': 'application/json' }
    const answer = await session.fetch(`${origin}/elsewhere`, { method, headers })
    expect(answer.status).toBe(0)
    expect(answer.redirectedTo).toMatch(/^http:\/\/localhost:\d+\/other$/)
  }
  // The filter ignores the method, so a preflight `OPTIONS` to the other host would fail the test
  // as well.
  expect(asked.filter((call) => call.startsWith('localhost'))).toEqual([])
})

it.each([
  ['its deadline', 'TimeoutError', () => ({ timeoutMs: 300 })],
  [
    'an abort',
    'AbortError',
    () => {
      // Created when the test calls `limit()`, so the 300 ms start with the request and not when
      // the table is built.
      const stop = new AbortController()
      setTimeout(() => stop.abort(), 300)
      return { signal: stop.signal }
    },
  ],
])('ends a call that hangs by %s, also at the server, and the next one works', async (_, name, limit) => {
  // The case before leaves `ended` behind, which would satisfy the poll below at once.
  hanging = 'not asked'
  await expect(session.fetch(`${origin}/hang`, limit())).rejects.toMatchObject({ name })
  // Polled, because the caller's rejection may come before the server sees its socket close.
  await expect.poll(() => hanging).toBe('ended')
  expect((await session.fetch(`${origin}/headers`)).status).toBe(200)
})

it('asks the server, not a worker that the site has installed', async () => {
  // Holding the session keeps its context open, so that the page with the worker and the later
  // `fetch` share it.
  const held = await session.hold()
  const page = await browser.hiddenPage(held.contextId)
  await page.goto(`${origin}/page`)
  await page.evaluate(
    `navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready)`,
  )
  // The worker may take control of the page a little after `ready` resolves; until then the
  // server's empty echo answers.
  await expect.poll(() => page.evaluate(`fetch('/any').then((r) => r.text())`)).toBe('from the worker')
  const answer = await session.fetch(`${origin}/echo`, { method: 'POST', body: 'from the server' })
  expect(answer.text()).toBe('from the server')
  await page.close()
  held.release()
})

it('says why nothing answered', async () => {
  const closed = createServer().listen(0, '127.0.0.1')
  await new Promise((resolve) => closed.once('listening', resolve))
  const port = portOf(closed)
  // Once closed, the port is known to have been free a moment ago, so a connection to it is
  // refused.
  await new Promise((resolve) => closed.close(resolve))
  await expect(session.fetch(`http://127.0.0.1:${port}/`)).rejects.toMatchObject({
    code: 'ERR_CONNECTION_REFUSED',
  })
  await expect(session.fetch('file:///etc/passwd')).rejects.toThrow('Not a web address')
})

it('runs many calls at a time', async () => {
  // Twenty is more than the six pages that `SessionFetcher` lets work at a time, so the others
  // must wait and be woken.
  const answers = await Promise.all(
    Array.from({ length: 20 }, (_, index) =>
      session.fetch(`${origin}/echo`, { method: 'POST', body: `${index}` }),
    ),
  )
  // `Promise.all` keeps the order of the calls, so a mixed-up answer would show as a wrong number.
  expect(answers.map((answer) => answer.text())).toEqual(answers.map((_, index) => `${index}`))
})
