/*
 * Runs a wildcard site on a real https server and checks its answers, failures, control requests
 * and log from the client side. The handlers write to one shared `orders` array, so a test can
 * tell a call that was carried out from one that only got an answer. One server serves nearly all
 * tests, and the state of the site is emptied after each of them. The route table needs no server,
 * and the last test starts its own because it has to stop it.
 */
import { once } from 'node:events'
import { request } from 'node:https'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type Failure, type FakeServer, Site, json, noContent, startFakeServer } from '.'
import { parseRoute } from './route'

const orders: { id: string; state: string }[] = []
const shop = new Site('*.books.example', {
  // The authorization header itself serves as the session, so the account that `ask` sends ends up
  // in `who` and can be matched by a failure.
  session: ({ headers }) => headers.authorization,
  who: ({ session }) => ({ account: session }),
})
shop.on('GET /orders/:id', ({ params }) => json({ id: params.id, state: 'paid' }))
shop.on<{ id: string }>('POST /orders', ({ body }) => {
  orders.push({ id: body.id, state: 'paid' })
  return noContent()
})
shop.event('buyer-cancels', {
  title: 'A buyer cancels',
  fields: ['id'],
  run: ({ id }) => {
    for (const order of orders) if (order.id === id) order.state = 'cancelled'
    return orders.length
  },
})

let server: FakeServer

async function ask(host: string, method: string, path: string, body?: unknown, account = 'mina') {
  const { port, certificate: ca } = server.address
  const sent = request({
    hostname: '127.0.0.1',
    port,
    ca,
    method,
    path,
    servername: host,
    agent: false,
    headers: { host, authorization: account, 'content-type': 'application/json' },
  })
  sent.end(body === undefined ? undefined : JSON.stringify(body))
  const [response] = await once(sent, 'response')
  const text: string = (await response.setEncoding('utf8').toArray()).join('')
  // Only a JSON object is parsed; an array, such as the log, comes back as text.
  return { status: response.statusCode, body: text.startsWith('{') ? JSON.parse(text) : text }
}
const askShop = (method: string, path: string, body?: unknown, account?: string) =>
  ask('api.books.example', method, path, body, account)

beforeAll(async () => {
  server = await startFakeServer([shop])
})
afterEach(() => {
  shop.clearFailures()
  shop.forgetCalls()
  // Emptied in place, because the handlers hold this same array.
  orders.length = 0
})
afterAll(() => server.stop())

interface RouteCase {
  route: string
  path: string
  query?: Record<string, string>
  operation?: string
  found: Record<string, string> | undefined
}

// Matching comes before decoding, so `a%2Fb` is one part of the path and yields `a/b`.
test.each<RouteCase>([
  { route: 'GET /stores/:id/parts/:part', path: '/stores/a%2Fb/parts/2', found: { id: 'a/b', part: '2' } },
  { route: 'GET /login.page', path: '/loginXpage', found: undefined },
  { route: 'POST /stores', path: '/stores', found: undefined },
  { route: '* /stores/*', path: '/stores/1/2', found: {} },
  { route: 'GET /books?action=list', path: '/books', query: { action: 'list', page: '1' }, found: {} },
  { route: 'GET /books?action=list', path: '/books', query: { action: 'save' }, found: undefined },
  { route: 'GET /graphql orders', path: '/graphql', operation: 'orders', found: {} },
  { route: 'GET /graphql orders', path: '/graphql', operation: 'books', found: undefined },
])('$route at $path: $found', ({ route, path, query = {}, operation, found }) => {
  expect(parseRoute(route).match({ method: 'GET', path, query, operation })).toEqual(found)
})

// `placed` tells whether the handler ran: a bare 429 leaves 0 orders, while 500 with `carriedOut`
// leaves 1.
test.each<{ failure: Failure; status: number; placed: number }>([
  { failure: { status: 429 }, status: 429, placed: 0 },
  { failure: { status: 500, carriedOut: true }, status: 500, placed: 1 },
  { failure: { status: 200, body: { done: true } }, status: 200, placed: 0 },
  { failure: { delayMs: 5 }, status: 204, placed: 1 },
  { failure: { status: 429, who: { account: 'jun' } }, status: 204, placed: 1 },
])('under $failure an order ends with $status, placed: $placed', async ({ failure, status, placed }) => {
  shop.fail('POST /orders', { ...failure, times: 1 })
  expect((await askShop('POST', '/orders', { id: '1' })).status).toBe(status)
  expect(orders).toHaveLength(placed)
})

/**
 * Returns nothing, so the modified value itself becomes the body.
 */
const breakOrder = (order: { state?: string }) => {
  delete order.state
}

test('failures come in their order and end by themselves', async () => {
  shop.fail('GET /orders/:id', { status: 429, times: 2 })
  shop.fail('GET /orders/:id', { times: 1, change: breakOrder })
  const answers = []
  // Calls 1 and 2 use up the first rule, call 3 the second, and call 4 finds none left.
  for (let turn = 0; turn < 4; turn += 1) answers.push(await askShop('GET', '/orders/7'))
  expect(answers.map(({ status }) => status)).toEqual([429, 429, 200, 200])
  expect(answers.slice(2).map(({ body }) => body)).toEqual([{ id: '7' }, { id: '7', state: 'paid' }])
})

test('a search of the log for a route that does not exist is a mistake, not an empty answer', () => {
  expect(shop.calls('POST /orders')).toEqual([])
  expect(() => shop.calls('POST /order')).toThrow('no route')
  expect(() => shop.calls('POST/orders')).toThrow('no route')
})

test('another process makes things happen, sets failures and reads the log', async () => {
  // The control site compares hosts literally, so it needs the registered `*.books.example`, not
  // `api.books.example`.
  const site = `/sites/${encodeURIComponent(shop.host)}`
  await askShop('POST', '/orders', { id: '1' })
  expect((await ask('localhost', 'POST', `${site}/events/buyer-cancels`, { id: '1' })).body).toEqual({
    result: 1,
  })
  expect(orders).toEqual([{ id: '1', state: 'cancelled' }])

  await ask('localhost', 'POST', `${site}/failures`, { route: 'POST /orders', status: 503 })
  expect((await askShop('POST', '/orders', { id: '2' })).status).toBe(503)
  await ask('localhost', 'DELETE', `${site}/failures`)
  expect((await askShop('POST', '/orders', { id: '3' })).status).toBe(204)

  const log = JSON.parse((await ask('localhost', 'GET', '/calls?route=POST%20/orders')).body)
  // Order 2 was refused but is listed, since a call is logged before its failure is chosen.
  expect(log).toMatchObject([
    { body: { id: '1' }, status: 204, who: { account: 'mina' } },
    { body: { id: '2' }, status: 503 },
    { body: { id: '3' }, status: 204 },
  ])
  expect((await ask('localhost', 'GET', '/')).body).toContain('A buyer cancels')
})

test('stopping ends calls that would wait for ever', async () => {
  const other = new Site('other.example')
  const second = await startFakeServer([other])
  // A route with `*` is accepted even though this site has no routes.
  other.fail('* /*', { ending: 'silence' })
  const { port, certificate: ca } = second.address
  const sent = request({ hostname: '127.0.0.1', port, ca, headers: { host: 'other.example' } })
  sent.end()
  const broken = once(sent, 'response')
  // Without this wait the server could stop before the call reached it.
  await other.arrived('* /*')
  // The rejection is awaited together with the stop, so that it has a handler when the socket
  // breaks.
  await Promise.all([second.stop(), expect(broken).rejects.toMatchObject({ code: 'ECONNRESET' })])
})
