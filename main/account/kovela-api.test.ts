import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { rootCertificates } from 'node:tls'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { type Failure, type FakeServer, startFakeServer } from '../../stand-ins/server'
import { failures, standInBackend } from '../../stand-ins/backend'
import { seller, stores, webStore } from '../../stand-ins/seed'
import type { DiagLogInput } from '../../shared/diagnostics/log-record'
import { systemClock } from '../base/clock'
import { HttpClient } from '../base/http-client'
import { Sockets } from '../base/sockets'
import { configureDiagnostics } from '../diagnostics/diag'
import { recordedLog } from '../diagnostics/recorded-log'
import { AuthToken } from './auth-token'
import { FakeKeyStore } from './fake-key-store'
import { KovelaApi } from './kovela-api'

const backend = standInBackend()
const { site, account } = backend
const http = new HttpClient({ clock: systemClock, connection: new Sockets(() => server.address) })
const folder = mkdtempSync(join(tmpdir(), 'kovela-api-'))
const token = new AuthToken({ file: join(folder, 'token'), keyStore: new FakeKeyStore(), now: Date.now })
const expired = vi.fn()
const renew = vi.fn<() => Promise<boolean>>()
/** For calls that are to time out. */
let longestMs: number
const api = new KovelaApi({
  http: { send: (url, call) => http.send(url, { ...call, timeoutMs: Math.min(call.timeoutMs, longestMs) }) },
  clock: systemClock,
  token,
  expired,
})
api.onSessionExpired(renew)
let entries: DiagLogInput[]
let server: FakeServer

beforeAll(async () => {
  server = await startFakeServer([site])
})
beforeEach(() => {
  longestMs = Number.POSITIVE_INFINITY
  entries = recordedLog()
  token.saveToken(backend.signIn())
  renew.mockReset().mockResolvedValue(false)
  expired.mockReset()
})
afterEach(() => {
  site.clearFailures()
  site.forgetCalls()
})
afterAll(async () => {
  configureDiagnostics()
  http.stop()
  await server.stop()
  rmSync(folder, { recursive: true })
})

const NO_ANSWER = { status: 0, code: 'NETWORK', message: '서버에 연결할 수 없습니다' }
const UNREADABLE = { status: 0, code: 'NETWORK', message: '서버 응답을 읽을 수 없습니다' }
const http503 = { status: 503, code: 'HTTP_503', message: '코벨라 서버 요청에 실패했습니다. (HTTP 503)' }

test('says what stands in the way: a certificate, or a proxy that is the only way out', async () => {
  const certificate = rootCertificates[0]!
  const distrustful = new Sockets(() => ({ ...server.address, certificate }))
  const nowhere = new Sockets(() => ({ ...server.address, port: 1 }))
  const through = (connection: Sockets) =>
    new KovelaApi({
      http: new HttpClient({ clock: systemClock, connection }),
      clock: systemClock,
      token,
      expired,
      proxy: async () => 'proxy.office:8080',
    })
  await expect(through(distrustful).listStores()).rejects.toThrow('인증서')
  const api = through(nowhere)
  await expect(api.listStores()).rejects.toThrow('프록시(proxy.office:8080)')
  expect(api.connectionFault()).toContain('프록시')
})

test.each<{ name: string; failure: Failure; error: object; logged?: string }>([
  { name: 'a refusal', failure: failures.refused, error: { status: 400, ...failures.refused.body } },
  { name: 'too many calls', failure: failures.tooMany, error: { status: 429, ...failures.tooMany.body } },
  { name: 'a code alone', failure: failures.codeAlone, error: { status: 400, code: 'HTTP_400' } },
  { name: 'a page of HTML', failure: failures.html, error: { status: 502, code: 'HTTP_502' } },
  { name: 'no body', failure: failures.unavailable, error: http503 },
  { name: 'an empty success', failure: failures.emptySuccess, error: UNREADABLE },
  { name: 'a success in HTML', failure: failures.htmlSuccess, error: UNREADABLE },
  { name: 'a success of another form', failure: { body: [1] }, error: UNREADABLE },
  { name: 'silence', failure: failures.silence, error: NO_ANSWER, logged: 'TIMEOUT' },
  { name: 'half an answer', failure: failures.headersThenSilence, error: NO_ANSWER, logged: 'TIMEOUT' },
  { name: 'a dropped connection', failure: failures.dropped, error: NO_ANSWER, logged: 'ECONNRESET' },
])('$name fails the call, once, and only a missing answer is logged', async ({ failure, error, logged }) => {
  site.fail('GET /stores', failure)
  if (logged === 'TIMEOUT') longestMs = 1000
  await expect(api.listStores()).rejects.toMatchObject({ name: 'KovelaApiError', ...error })
  expect(site.calls('GET /stores')).toHaveLength(1)
  expect(entries.map(({ code, errorCode, http: call }) => ({ code, errorCode, call }))).toEqual(
    logged ? [{ code: 'NETWORK_FAILED', errorCode: logged, call: { method: 'GET', path: '/stores' } }] : [],
  )
  expect(token.loadToken()).toBeDefined()
})

test('the log keeps no whole store id', async () => {
  site.fail('GET /stores/:storeId', failures.dropped)
  await expect(api.getStore('store-hana-living')).rejects.toMatchObject(NO_ANSWER)
  expect(entries.map(({ http: call }) => call?.path)).toEqual(['/stores/:id'])
})

test.each([
  { renewed: true, told: 0 },
  { renewed: false, told: 1 },
])('an ended session is renewed ($renewed), and the call fails all the same', async ({ renewed, told }) => {
  renew.mockResolvedValue(renewed)
  backend.trigger('end-sessions')
  await expect(api.profile()).rejects.toMatchObject({ code: 'SESSION_INVALID' })
  expect(token.loadToken()).toBeUndefined()
  expect(renew).toHaveBeenCalledOnce()
  expect(expired).toHaveBeenCalledTimes(told)
  await expect(api.profile()).rejects.toMatchObject({ code: 'SESSION_REQUIRED' })
  expect(site.calls('GET /user/me').map(({ headers }) => headers.authorization !== undefined)).toEqual([
    true,
    false,
  ])
  expect(renew).toHaveBeenCalledOnce()
})

test('a late answer to an old token leaves the new one alone', async () => {
  site.fail('GET /stores', { ...failures.sessionInvalid, delayMs: 200 })
  const late = api.listStores()
  await site.arrived('GET /stores')
  await api.signIn(seller.email, seller.password)
  const held = token.loadToken()
  await expect(late).rejects.toMatchObject({ code: 'SESSION_INVALID' })
  expect(token.loadToken()).toBe(held)
  expect(renew).not.toHaveBeenCalled()
})

test('signing out ends the session here, also when the backend is gone or has ended it before', async () => {
  for (const failure of [failures.dropped, failures.sessionInvalid]) {
    token.saveToken('any')
    site.clearFailures()
    site.fail('POST /user/sign-out', failure)
    await api.signOut()
    expect(token.loadToken()).toBeUndefined()
  }
  expect(renew).not.toHaveBeenCalled()
  expect(await api.restore()).toBeUndefined()
  expect(site.calls('GET /user/me')).toEqual([])
})

test('who quits while the backend is silent has signed out all the same', async () => {
  site.fail('POST /user/sign-out', failures.silence)
  longestMs = 1000
  const done = api.signOut()
  await site.arrived('POST /user/sign-out')
  expect(token.loadToken()).toBeUndefined()
  expect(site.calls('POST /user/sign-out')[0]?.headers.authorization).toBeDefined()
  await done
})

test('all stores come in the order of the backend, or none', async () => {
  const seeded = [...account.stores]
  const many = Array.from({ length: 250 }, (_, place) => ({ storeId: `s${place}`, title: `${place}` }))
  account.stores.splice(0, Infinity, ...many)
  expect(await api.listStores()).toEqual(many)
  expect(site.calls('GET /stores')).toHaveLength(3)
  site.fail('GET /stores', { change: (page) => ({ ...page, cursor: '100' }) })
  await expect(api.listStores()).rejects.toMatchObject(UNREADABLE)
  account.stores.splice(0, Infinity, ...seeded)
})

test('an empty field of a store is missing, not null', async () => {
  const change = (store: object) => ({
    ...store,
    area2extraFee: null,
    credentials: { naver: { accountId: null } },
  })
  site.fail(`GET /stores/${webStore.storeId}`, { change })
  const store = await api.getStore(webStore.storeId)
  expect(store).toMatchObject({ storeId: webStore.storeId, credentials: { naver: {} } })
  expect(JSON.stringify(store)).not.toContain('null')
})

test('the page gets no password of a store, and the backend only what may change', async () => {
  const view = await api.saveStoreSettings(webStore.storeId, {
    description: '',
    autoOrderEnabled: false,
    managedBy: 'app',
    credentials: { toss: { merchantId: '1' } },
  })
  expect(site.calls('PATCH /stores/:id')[0]?.body).toEqual({ description: '' })
  expect(view).toMatchObject({ marketplaceType: 'naver', hasOwnerclanPassword: true, managedBy: 'web' })
  expect(view.credentials).toEqual({ naver: { accountId: webStore.naverAccountId } })
  expect(JSON.stringify(view)).not.toContain(webStore.ownerclan.password)
})

test.each(['', '.', '..'])('the id "%s" reaches no other route', async (storeId) => {
  await expect(api.deleteStore(storeId)).rejects.toMatchObject({ code: 'INVALID_ID' })
  expect(site.calls()).toEqual([])
})

test('a store of another marketplace is refused before any call, and an id is only ever one part of a path', async () => {
  // @ts-expect-error -- the page may send anything
  const other = api.createStore({ title: 'a', marketplaceType: 'other', credentials: {} })
  await expect(other).rejects.toThrow('스마트스토어·토스쇼핑·11번가 스토어만 생성할 수 있습니다.')
  expect(site.calls()).toEqual([])
  await expect(api.getStore('a/../b?c')).rejects.toMatchObject({ code: 'STORE_NOT_FOUND' })
  expect(site.calls()[0]?.path).toBe('/stores/a%2F..%2Fb%3Fc')
})

test('a heartbeat names the take-over only to refuse it', async () => {
  await api.heartbeatAutomationLease('pc', '사무실')
  await api.heartbeatAutomationLease('pc', '사무실', false)
  expect(site.calls('POST /automation/heartbeat').map(({ body }) => body)).toEqual([
    { deviceId: 'pc', label: '사무실' },
    { deviceId: 'pc', label: '사무실', takeover: false },
  ])
})

test('every other call finds its route', async () => {
  const storeId = stores[0].storeId
  const { reportId } = await api.createErrorReport({ area: 'orders', description: '주문이 안 보입니다.' })
  await api.uploadErrorReportScreenshot(reportId, 'AAAA')
  await api.uploadErrorReportReferenceImage(reportId, 'AAAA')
  await api.postErrorReportMessage(reportId, '아직 그렇습니다.')
  expect(await api.getErrorReport(reportId)).toMatchObject({ hasScreenshot: true, hasReferenceImage: true })
  expect((await api.listErrorReports()).items).toMatchObject([{ reportId }])
  expect(await api.registerOwnerclanPartner(storeId)).toEqual({ status: 'registered' })
  expect((await api.getNotifications({ since: 0, until: Date.now() })).items).toHaveLength(1)
  await api.postDiagnosticReport({ kind: 'auto-incident', incident: { fingerprint: 'a' } })
  await api.postStockReport({ itemKey: 'W0A1B2C', observed: 'soldout', source: 'app.order' })
  expect(await api.getKakaoStatus()).toEqual({ available: true })
  expect(await api.postKakaoOrderEvent({ storeId, event: 'new_orders', dedupeKey: 'k' })).toEqual({
    sent: true,
  })
  expect((await api.randomProducts(3)).items).toHaveLength(3)
  expect((await api.productsByIds(['W0A1B2C', 'W0A1B2D', 'W999999'])).items).toHaveLength(2)
  expect((await api.forbiddenWords()).words).toContain('정품')
  await api.createProduct({ product: { productId: 'W000001', title: '새 상품' } })
  await api.suspendedProduct('W000001')
  expect(await api.llmChat({ systemPrompt: '', userContent: '' })).toEqual({ result: {} })
  expect(await api.searchConfig()).toMatchObject({ manutagIndex: 'manutags' })
  expect(await api.updateProfile({ name: '김하나' })).toMatchObject({ email: seller.email })
  await api.claimAutomationLease('pc', '사무실')
  await api.releaseAutomationLease('pc')
  await api.postAppCommandResult('c', { installId: 'i', ok: true, result: '' })
  expect(await api.getAppSettings()).toMatchObject({ version: 0 })
  const created = await api.createStore({
    title: '새롬상회',
    marketplaceType: 'naver',
    credentials: { naver: { accountId: 'ncp' }, toss: { merchantId: '1' } },
  })
  expect(created.credentials).toEqual({ naver: { accountId: 'ncp' } })
  await api.deleteStore(created.storeId)
  const request = { title: webStore.title, credentials: { naver: { accountId: webStore.naverAccountId } } }
  expect(await api.convertStore(webStore.storeId, request)).toMatchObject({
    store: { managedBy: 'app' },
    previous: { autoFillTargetCount: 800 },
  })
})
