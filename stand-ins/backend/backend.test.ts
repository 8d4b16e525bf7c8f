import { request } from 'node:https'
import { once } from 'node:events'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { type FakeServer, startFakeServer } from '../server'
import { seller } from '../seed'
import { standInBackend } from '.'

/**
 * Read anew at each call of `now`. It is not put back between tests, so they reckon from its
 * present value.
 */
let time = 1_700_000_000_000
let backend: ReturnType<typeof standInBackend>
let server: FakeServer | undefined

beforeEach(async () => {
  // The first test has no server to stop; the last server is left to `afterAll`.
  await server?.stop()
  backend = standInBackend({ now: () => time })
  server = await startFakeServer([backend.site])
})
afterAll(() => server?.stop())

async function ask(token: string | undefined, route: string, body?: unknown) {
  const [method, path] = route.split(' ')
  // Goes to this computer but under the host name of the site, in the TLS handshake as well as in
  // the `host` header. The server's own certificate is given as the authority, since no public one
  // vouches for it.
  const sent = request({
    hostname: '127.0.0.1',
    port: server?.address.port,
    ca: server?.address.certificate,
    servername: backend.site.host,
    agent: false,
    method,
    path,
    headers: {
      host: backend.site.host,
      'content-type': 'application/json',
      ...(token !== undefined && { authorization: `Bearer ${token}` }),
    },
  })
  sent.end(body === undefined ? undefined : JSON.stringify(body))
  const [response] = await once(sent, 'response')
  // Decoding in the stream keeps letters whole that fall on the border of two pieces.
  const text: string = (await response.setEncoding('utf8').toArray()).join('')
  // `JSON.parse` throws on an empty text, which a reply without content has.
  return { status: response.statusCode, body: text === '' ? undefined : JSON.parse(text) }
}

test('a call tells a missing sign-in from one that has ended, and a wrong password from both', async () => {
  const signedIn = await ask(undefined, 'POST /user/sign-in', seller)
  const { token } = signedIn.body
  expect(await ask(token, 'GET /user/me')).toMatchObject({ status: 200, body: { email: seller.email } })
  expect(await ask(undefined, 'GET /user/me')).toMatchObject({ body: { code: 'SESSION_REQUIRED' } })
  backend.trigger('end-sessions')
  expect(await ask(token, 'GET /user/me')).toMatchObject({ status: 401, body: { code: 'SESSION_INVALID' } })
  const wrong = await ask(undefined, 'POST /user/sign-in', { ...seller, password: 'no' })
  expect(wrong).toMatchObject({ status: 401, body: { code: 'SIGN_IN_FAILED' } })
})

test('a changed password signs the other computers out', async () => {
  // Two sessions of the same seller play two computers.
  const [here, there] = [backend.signIn(), backend.signIn()]
  await ask(here, 'PUT /user/me/password', { currentPassword: seller.password, newPassword: 'new' })
  expect(await ask(here, 'GET /user/me')).toMatchObject({ status: 200 })
  expect(await ask(there, 'GET /user/me')).toMatchObject({ status: 401 })
})

test('the shared settings need a first computer, then change store by store', async () => {
  const token = backend.signIn()
  const flags = { autoInvoiceDefault: true, autoCancelDefault: true, autoContractReports: true }
  const maps = Object.fromEntries(
    [
      'autoInvoiceStores',
      'autoCancelStores',
      'autoOrderStores',
      'autoFillStores',
      'autoFillPaused',
      'autoRotateStores',
      'tossTemplates',
      'naverAddresses',
      'tossInspectingGate',
      'st11Delivery',
    ].map((key) => [key, {}]),
  )
  const levels = { orderKakaoNotify: 'all', inquiryKakaoNotify: 'all', inquiryQuickReplies: [] }
  const settings = { ...flags, ...levels, ...maps, autoCancelStores: { a: true, b: true } }
  // In brackets, `__proto__` becomes a key of its own that JSON carries over; written plainly, it
  // would mean the prototype.
  const change = { patch: { autoCancelStores: { a: null, ['__proto__']: false, c: false } } }

  expect(await ask(token, 'GET /app-settings')).toMatchObject({ body: { version: 0, settings: null } })
  expect(await ask(token, 'PATCH /app-settings', change)).toMatchObject({
    body: { code: 'APP_SETTINGS_NOT_SEEDED' },
  })
  expect(await ask(token, 'POST /app-settings/seed', { settings })).toMatchObject({ body: { seeded: true } })
  expect(await ask(token, 'POST /app-settings/seed', { settings })).toMatchObject({ body: { seeded: false } })
  const merged = await ask(token, 'PATCH /app-settings', change)
  // The seed made version 1 and this patch 2; the patch refused before the seed left no trace.
  expect(merged.body.version).toBe(2)
  expect(Object.keys(merged.body.settings.autoCancelStores)).toEqual(['b', '__proto__', 'c'])
  expect(await ask(token, 'PATCH /app-settings', { patch: { theme: 'dark' } })).toMatchObject({
    body: { code: 'APP_SETTINGS_INVALID' },
  })
})

test('one computer holds the automation until it lets go, is silent too long, or another claims it', async () => {
  const token = backend.signIn()
  const beat = (deviceId: string, takeover?: false) =>
    ask(token, 'POST /automation/heartbeat', { deviceId, label: deviceId, takeover }).then(({ body }) => body)
  // Nobody holds the lease, and with `false` the computer does not take it.
  expect(await beat('office', false)).toEqual({ owner: false })
  expect(await beat('office')).toMatchObject({ owner: true })
  expect(await beat('home')).toMatchObject({ owner: false, ownerDeviceId: 'office', ownerLabel: 'office' })
  // Just enough: a lease is free from 120,000 milliseconds of silence on.
  time += 120_000
  expect(await beat('home', false)).toMatchObject({ owner: false, ownerDeviceId: 'office' })
  expect(await beat('home')).toMatchObject({ owner: true })
  // A claim needs no silence: it replaces the lease that `home` has only just taken.
  await ask(token, 'POST /automation/claim', { deviceId: 'office', label: 'office' })
  expect(await beat('home')).toMatchObject({ owner: false })
  // `home` no longer holds the lease, so this changes nothing.
  await ask(token, 'POST /automation/release', { deviceId: 'home' })
  expect(await beat('office')).toMatchObject({ owner: true })
})

test('notices of the asked time come page by page', async () => {
  const token = backend.signIn()
  backend.trigger('supplier-notice', { type: 'product.price', itemKey: 'W000001' })
  const page = `/notifications?since=${time - 1}&until=${time}&limit=1`
  // The clock stands still, so this notice still falls into the time span asked for above.
  backend.trigger('notice', { title: '점검' })
  const first = await ask(token, `GET ${page}`)
  expect(first.body).toMatchObject({ hasMore: true, items: [{ type: 'product.price' }] })
  // Asks for the same time span again, because a cursor is a position in the list it came from.
  const last = await ask(token, `GET ${page}&cursor=${first.body.cursor}`)
  expect(last.body).toMatchObject({ hasMore: false, cursor: null, items: [{ title: '점검' }] })
})
