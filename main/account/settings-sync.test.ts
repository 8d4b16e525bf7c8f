import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest'
import type { SettingPlace } from '../../shared/account/settings-merge'
import type { DiagLogInput } from '../../shared/diagnostics/log-record'
import { failures, standInBackend } from '../../stand-ins/backend'
import { type FakeServer, startFakeServer } from '../../stand-ins/server'
import { systemClock } from '../base/clock'
import { type FakeClock, fakeClock } from '../base/fake-clock'
import { HttpClient } from '../base/http-client'
import { Sockets } from '../base/sockets'
import { makeUnreadable } from '../base/fake-unreadable'
import { configureDiagnostics } from '../diagnostics/diag'
import { recordedLog } from '../diagnostics/recorded-log'
import { AuthToken } from './auth-token'
import { FakeKeyStore } from './fake-key-store'
import { KovelaApi } from './kovela-api'
import { SettingsStore } from './settings'
import { SettingsSyncEngine } from './settings-sync'

const MINUTE = 60_000
/**
 * Shared by all tests. The address is looked up through a function because `server` is assigned
 * only in `beforeEach` and is another one for each test.
 */
const http = new HttpClient({ clock: systemClock, connection: new Sockets(() => server.address) })
let backend: ReturnType<typeof standInBackend>
let server: FakeServer
let folder: string
let logged: DiagLogInput[]
/**
 * What the engines of all computers in a test report goes into this one list and into `refusals`,
 * so an exact comparison also proves that no other computer reported anything.
 */
let keptOff: SettingPlace[]
let refusals: SettingPlace[]
let computers: { sync: SettingsSyncEngine; clock: FakeClock }[]

beforeEach(async () => {
  backend = standInBackend()
  server = await startFakeServer([backend.site])
  folder = mkdtempSync(join(tmpdir(), 'settings-sync-'))
  logged = recordedLog()
  keptOff = []
  refusals = []
  computers = []
})
// Store and engine of a computer share its fake clock, so the check for pending timers covers
// both. It comes after `stop`, since a running engine may still wait for its next turn.
afterEach(async () => {
  for (const { sync, clock } of computers) {
    sync.stop()
    expect(clock.pending()).toBe(0)
  }
  await server.stop()
  rmSync(folder, { recursive: true })
})
afterAll(() => {
  configureDiagnostics()
  http.stop()
})

/** One computer with a data folder of that name; starting it again finds what it left. */
function computer(name: string, { automationOwner = false, appVersion = '1.0.0' } = {}) {
  // Time stands still for the store and the engine until a test advances it. The API client below
  // uses the system clock instead, so that delayed answers really arrive.
  const clock = fakeClock()
  const tokenFile = join(folder, name, 'auth-token.bin')
  const token = new AuthToken({ file: tokenFile, keyStore: new FakeKeyStore(), now: Date.now })
  const settings = new SettingsStore({ file: join(folder, name, 'settings.json'), clock })
  const sync = new SettingsSyncEngine({
    api: new KovelaApi({ http, clock: systemClock, token, expired: () => {} }),
    settings,
    automationOwner: () => automationOwner,
    file: join(folder, name, 'settings-sync.json'),
    appVersion,
    keptOff: (what) => void keptOff.push(...what),
    refused: (what) => void refusals.push(...what),
    clock,
  })
  // From here on a change of a shared setting can start an exchange by itself. Tests that call
  // `triggerSync` after `setSettings` do so to have a promise to wait for.
  settings.onSharedChange(sync.onLocalChange)
  // The token is saved first because the exchange begun by `start` needs it. The returned promise
  // lets a test wait for the first exchange.
  const signIn = (account = backend.account) => {
    token.saveToken(backend.signIn(account))
    return sync.start(account.user.userId)
  }
  // Registered for `afterEach`, which also stops computers that a test has replaced by a second
  // one of the same name.
  const one = { clock, settings, sync, signIn }
  computers.push(one)
  return one
}

const patches = () => backend.site.calls('PATCH /app-settings')
const seeds = () => backend.site.calls('POST /app-settings/seed')

test('a switch on one computer appears on the other within a minute, and the computers keep their own', async () => {
  const shop = computer('shop', { automationOwner: true })
  shop.settings.setSettings({ theme: 'dark', autoCancelStores: { s1: false } })
  await shop.signIn()
  const home = computer('home')
  home.settings.setSettings({ theme: 'light' })
  await home.signIn()
  expect(home.settings.getSettings()).toMatchObject({ theme: 'light', autoCancelStores: { s1: false } })

  // `constructor` is also a name that every plain object inherits, so this store id shows that
  // merging treats ids as mere data.
  shop.settings.setSettings({ autoInvoiceStores: { constructor: false } })
  await shop.sync.triggerSync()
  home.settings.setSettings({ autoCancelStores: { s1: false, s2: false } })
  await home.sync.triggerSync()
  // Counted before the clock moves, so that the wait below ends with a request made by the timer
  // and not with an earlier one.
  const reads = backend.site.calls('GET /app-settings').length
  await shop.clock.advance(MINUTE)
  await backend.site.arrived('GET /app-settings', reads + 1)
  // An arrived request is not yet an applied answer, so the result is compared only after a turn
  // that was awaited.
  await shop.sync.triggerSync()
  for (const { settings, sync } of [shop, home]) {
    expect(settings.getSettings()).toMatchObject({
      autoInvoiceStores: { constructor: false },
      autoCancelStores: { s1: false, s2: false },
    })
    // The first settings make version 1, and one change from each computer makes 2 and 3.
    expect(sync.snapshot()).toMatchObject({ version: 3, pending: undefined })
  }
  expect(seeds()).toHaveLength(1)
  expect(patches()).toHaveLength(2)
})

test.each(['settings.json', 'settings-sync.json'])(
  'nothing is exchanged while %s cannot be read',
  async (name) => {
    const before = computer('shop', { automationOwner: true })
    before.settings.setSettings({ theme: 'dark', autoCancelStores: { s1: false } })
    await before.signIn()
    // Locked between two starts: the second computer meets a file with content that it cannot
    // read, which must not pass for an empty one.
    const heal = makeUnreadable(join(folder, 'shop', name))
    const shop = computer('shop', { automationOwner: true })
    // The pattern takes in every method, so the comparison below rules out reads as well as
    // writes.
    const asked = backend.site.calls('* /app-settings').length
    await shop.signIn()
    expect(backend.site.calls('* /app-settings')).toHaveLength(asked)
    heal()
    await shop.clock.advance(MINUTE)
    await shop.sync.triggerSync()
    // Still version 1: the wait has led neither to a second seed nor to a patch that overwrites
    // the account with defaults.
    expect(shop.sync.snapshot()).toMatchObject({ version: 1, userId: backend.account.user.userId })
    expect(shop.settings.getSettings()).toMatchObject({ theme: 'dark', autoCancelStores: { s1: false } })
  },
)

test('only the computer that does the automatic work sends the first settings', async () => {
  const home = computer('home')
  await home.signIn()
  home.settings.setSettings({ autoInvoiceStores: { s1: false } })
  await home.sync.triggerSync()
  // Even a local change sends nothing while the account has no settings and this computer is not
  // the owner. It waits, and is merged store by store with `s2` once the shop has sent the first
  // settings.
  expect([seeds(), patches()]).toEqual([[], []])

  const shop = computer('shop', { automationOwner: true })
  shop.settings.setSettings({ autoInvoiceStores: { s2: false } })
  await shop.signIn()
  await home.sync.triggerSync()
  expect(home.settings.getSettings().autoInvoiceStores).toEqual({ s1: false, s2: false })
})

test('while the backend is away changes wait, also through a restart', async () => {
  await computer('shop', { automationOwner: true }).signIn()
  // Every route fails, so the second start finds no backend at all and the change exists only in
  // this computer's files. The third start has to send it from there.
  const heal = backend.site.fail('* /*', { status: 503 })
  const shop = computer('shop', { automationOwner: true })
  await shop.signIn()
  shop.settings.setSettings({ autoInvoiceDefault: false })
  await shop.sync.triggerSync()
  heal()
  await computer('shop', { automationOwner: true }).signIn()
  expect(backend.account.appSettings.settings).toMatchObject({ autoInvoiceDefault: false })
  // An unavailable backend is an expected state, so it leaves no entry in the log.
  expect(logged).toEqual([])
})

const refused = { status: 400, body: { code: 'APP_SETTINGS_INVALID', message: '거부' } }

// The failure has no `times`, so a repeated request would be refused again. One recorded PATCH
// shows that the engine gave the value up after the first refusal and went back to the default,
// true.
test('a refused change gives way to what the backend holds, at once', async () => {
  const shop = computer('shop', { automationOwner: true })
  await shop.signIn()
  backend.site.fail('PATCH /app-settings', refused)
  shop.settings.setSettings({ autoInvoiceDefault: false })
  await shop.sync.triggerSync()
  expect(shop.settings.getSettings().autoInvoiceDefault).toBe(true)
  expect(patches()).toHaveLength(1)
  expect(logged).toMatchObject([{ level: 'warn', code: 'APP_SETTINGS_INVALID', message: '거부' }])
})

test('one refused value takes no others with it', async () => {
  const shop = computer('shop', { automationOwner: true })
  await shop.signIn()
  const heal = backend.site.fail('GET /app-settings', { status: 503 })
  shop.settings.setSettings({ autoInvoiceDefault: false, autoCancelStores: { s1: false, s2: false } })
  heal()
  // Two refusals: the first meets the joint change, and the second has to meet
  // `autoInvoiceDefault` alone for the results below. The stores then get through, with one log
  // entry and one reported place for the whole affair.
  backend.site.fail('PATCH /app-settings', { ...refused, times: 2 })
  await shop.sync.triggerSync()
  expect(logged).toHaveLength(1)
  expect(refusals).toEqual([{ key: 'autoInvoiceDefault' }])
  expect(shop.settings.getSettings()).toMatchObject({
    autoInvoiceDefault: true,
    autoCancelStores: { s1: false, s2: false },
  })
  expect(backend.account.appSettings.settings).toMatchObject({ autoCancelStores: { s1: false, s2: false } })
})

/**
 * The switch and the margin sit in one record per store, so a merge by whole records would let a
 * new margin carry an old switch along. `enabledAt` is fixed to keep it out of the comparisons.
 */
const withMargin = (minMarginRate: number, enabled = true) => ({
  autoOrderStores: { s1: { enabled, minMarginRate, enabledAt: 5 } },
})

test("a new margin doesn't switch on what was switched off on the other computer meanwhile", async () => {
  const shop = computer('shop', { automationOwner: true })
  await shop.signIn()
  shop.settings.setSettings(withMargin(10))
  await shop.sync.triggerSync()
  const home = computer('home')
  await home.signIn()
  // Home changes its settings without learning what the shop does next. Its margin goes from 10 to
  // 20 with the switch untouched, but for `autoCancelStores` it asks for true.
  const heal = backend.site.fail('* /app-settings', { status: 503 })
  home.settings.setSettings(withMargin(20))
  home.settings.setSettings({ autoCancelStores: { s1: true } })
  await home.sync.triggerSync()
  heal()
  shop.settings.setSettings({ ...withMargin(10, false), autoCancelStores: { s1: false } })
  await shop.sync.triggerSync()

  // Home goes first, as the conflict is settled there: the margin of 20 is its own, the false
  // comes from the shop. The shop's turn then fetches the merged record.
  await home.sync.triggerSync()
  await shop.sync.triggerSync()
  for (const { settings } of [home, shop]) {
    expect(settings.getSettings()).toMatchObject({
      ...withMargin(20, false),
      autoCancelStores: { s1: false },
    })
  }
  // Only `autoCancelStores` is reported. Home had really asked for that switch, whereas in
  // `autoOrderStores` it had changed nothing but the margin.
  expect(keptOff).toEqual([{ key: 'autoCancelStores', storeId: 's1' }])
})

test.each([{ delayMs: 50 }, { status: 503 }])(
  'what was switched off elsewhere counts at once, however the backend takes our own change: %j',
  async (failure) => {
    const shop = computer('shop', { automationOwner: true })
    await shop.signIn()
    const home = computer('home')
    await home.signIn()
    const heal = backend.site.fail('* /app-settings', { status: 503 })
    home.settings.setSettings({ ...withMargin(20), autoCancelStores: { s1: true } })
    await home.sync.triggerSync()
    heal()
    shop.settings.setSettings({ ...withMargin(10, false), autoCancelStores: { s1: false } })
    await shop.sync.triggerSync()

    const sent = patches().length
    backend.site.fail('PATCH /app-settings', { ...failure, times: 1 })
    const exchange = home.sync.triggerSync()
    // At this moment the request is out and unanswered. The switch must already be off in the
    // store, or automatic work could go on for as long as the answer takes.
    await backend.site.arrived('PATCH /app-settings', sent + 1)
    const { autoOrderStores } = home.settings.getSettings()
    expect(autoOrderStores).toMatchObject(withMargin(20, false).autoOrderStores)
    // A further change during the open request, built on the switch as it now stands. Neither the
    // late answer nor the 503 may undo the 30 or lose `autoInvoiceDefault`.
    home.settings.setSettings({ ...withMargin(30, autoOrderStores.s1?.enabled), autoInvoiceDefault: false })
    await exchange
    const wanted = { ...withMargin(30, false), autoCancelStores: { s1: false }, autoInvoiceDefault: false }
    expect(home.settings.getSettings()).toMatchObject(wanted)
    expect(backend.account.appSettings.settings).toMatchObject(wanted)
    // Here home had asked for both switches, so each is reported, and the repeated request doesn't
    // report them a second time.
    expect(keptOff).toHaveLength(2)
  },
)

// A 200 with an empty body counts as little as a 429: neither says whether the account has
// settings.
test.each([{ status: 429 }, { status: 200, body: {} }])(
  'nothing is known of an account until its settings, or that it has none, were read: %j',
  async (failure) => {
    const shop = computer('shop', { automationOwner: true })
    const heal = backend.site.fail('GET /app-settings', failure)
    await shop.signIn()
    expect(shop.sync.isKnown()).toBe(false)
    heal()
    const home = computer('home')
    await home.signIn()
    // Home is not the owner and the account still has no settings. Having read that there are none
    // is knowledge too.
    expect(home.sync.isKnown()).toBe(true)
    await shop.sync.triggerSync()
    expect(shop.sync.isKnown()).toBe(true)
    shop.sync.stop()
    // After `stop` no account is current, so nothing may be taken as known.
    expect(shop.sync.isKnown()).toBe(false)
  },
)

test.each([
  { failure: failures.dropped, automationOwner: false, isKnown: false },
  // Only this request fails.
  { failure: failures.dropped, automationOwner: true, isKnown: true },
  { failure: failures.unavailable, automationOwner: false, isKnown: true },
])('an outage makes it unknown what was switched off: %j', async ({ failure, automationOwner, isKnown }) => {
  // The first exchange succeeds, so the state is known before the failure. A dropped connection
  // then makes it unknown for a computer that isn't the owner, while the owner keeps it, and so
  // does a computer whose backend is merely unavailable.
  const shop = computer('shop', { automationOwner })
  await shop.signIn()
  const heal = backend.site.fail('GET /app-settings', failure)
  await shop.sync.triggerSync()
  expect(shop.sync.isKnown()).toBe(isKnown)
  heal()
  await shop.sync.triggerSync()
  expect(shop.sync.isKnown()).toBe(true)
})

test('another version reads again what the last one did not know', async () => {
  const before = computer('shop', { automationOwner: true })
  await before.signIn()
  // Written past the API, so the version number stays the same, as with a value that an older app
  // had read without understanding it. The same app therefore sees no reason to read again, and
  // only the changed `appVersion` brings the value in.
  Object.assign(backend.account.appSettings.settings ?? {}, { autoInvoiceDefault: false })
  await before.sync.triggerSync()
  expect(before.settings.getSettings().autoInvoiceDefault).toBe(true)
  const after = computer('shop', { appVersion: '1.1.0' })
  await after.signIn()
  expect(after.settings.getSettings().autoInvoiceDefault).toBe(false)
})

test('what could not be sent is still there after another seller has signed in', async () => {
  // Cloned before any sign-in, so the second account starts without settings of its own and gets
  // its first ones from this computer.
  const other = { ...structuredClone(backend.account), user: { ...backend.account.user, userId: 'other' } }
  backend.accounts.push(other)
  const shop = computer('shop', { automationOwner: true })
  await shop.signIn()
  const heal = backend.site.fail('* /app-settings', { status: 503 })
  shop.settings.setSettings({ autoCancelDefault: false })
  await shop.sync.triggerSync()
  shop.sync.stop()
  heal()
  await shop.signIn(other)
  // The default, not the false that still waits for the first seller. What waits belongs to its
  // account and must come back with it, even after the restart below.
  expect(shop.settings.getSettings().autoCancelDefault).toBe(true)
  shop.sync.stop()
  await computer('shop', { automationOwner: true }).signIn()
  expect(backend.account.appSettings.settings).toMatchObject({ autoCancelDefault: false })
  expect(other.appSettings.settings).toMatchObject({ autoCancelDefault: true })
})

test('a change that was answered with nothing is not given up', async () => {
  const shop = computer('shop', { automationOwner: true })
  await shop.signIn()
  // The status says success, but the body confirms nothing. The engine must neither count the
  // change as delivered nor roll it back, so it is sent again at the next turn.
  backend.site.fail('PATCH /app-settings', { status: 200, body: {}, times: 1 })
  shop.settings.setSettings({ autoCancelDefault: false })
  await shop.sync.triggerSync()
  expect(shop.settings.getSettings().autoCancelDefault).toBe(false)
  await shop.sync.triggerSync()
  expect(backend.account.appSettings.settings).toMatchObject({ autoCancelDefault: false })
})

test.each(['here', 'elsewhere'])(
  'what was switched off %s stays off, although the answer to switching it on was lost',
  async (place) => {
    const shop = computer('shop', { automationOwner: true })
    await shop.signIn()
    shop.settings.setSettings(withMargin(10, false))
    await shop.sync.triggerSync()
    const home = computer('home')
    await home.signIn()

    // The backend stores the change and the connection breaks before the answer. Home can't tell
    // whether its switching on has arrived, and sending it again later could undo a newer
    // switching off.
    backend.site.fail('PATCH /app-settings', { carriedOut: true, ending: 'dropped', times: 1 })
    home.settings.setSettings({ ...withMargin(20), autoInvoiceDefault: false })
    await home.sync.triggerSync()
    await shop.sync.triggerSync()
    expect(shop.settings.getSettings()).toMatchObject(withMargin(20))
    // For `here` home is started again and switched off before any sign-in, so only its files know
    // of it. For `elsewhere` the shop, which has already seen the switch on, turns it off and
    // sends that.
    const { settings, sync } = place === 'here' ? computer('home') : shop
    settings.setSettings(withMargin(20, false))
    if (place === 'elsewhere') await sync.triggerSync()
    const again = computer('home')
    await again.signIn()
    await shop.sync.triggerSync()
    for (const one of [again, shop]) {
      expect(one.settings.getSettings()).toMatchObject({
        ...withMargin(20, false),
        autoInvoiceDefault: false,
      })
    }
  },
)

test('refused first settings are tried again at the next turn, not at once', async () => {
  // Just one refusal: the count of one after the sign-in rules out an immediate repetition, and
  // version 1 after the next turn shows that the seed was not given up.
  backend.site.fail('POST /app-settings/seed', { ...refused, times: 1 })
  const shop = computer('shop', { automationOwner: true })
  await shop.signIn()
  expect(seeds()).toHaveLength(1)
  expect(logged).toHaveLength(1)
  await shop.sync.triggerSync()
  expect(shop.sync.snapshot().version).toBe(1)
})

test('what changes while a request is out follows in exactly one more', async () => {
  const shop = computer('shop', { automationOwner: true })
  await shop.signIn()
  backend.site.fail('PATCH /app-settings', { delayMs: 50, times: 1 })
  shop.settings.setSettings({ autoInvoiceStores: { s0: false } })
  await backend.site.arrived('PATCH /app-settings')
  for (let store = 1; store <= 10; store++) {
    // Spreads the present map each time, so the ten changes add up to `s1` to `s10` beside the
    // `s0` already on its way.
    const { autoInvoiceStores } = shop.settings.getSettings()
    shop.settings.setSettings({ autoInvoiceStores: { ...autoInvoiceStores, [`s${store}`]: false } })
  }
  await shop.sync.triggerSync()
  // One request for `s0` and one for the ten others together, however many changes came in while
  // the first was out.
  expect(patches()).toHaveLength(2)
  // `Object` turns undefined into an empty object, so missing settings would show as a wrong count
  // and not as a thrown error.
  expect(Object.keys(Object(backend.account.appSettings.settings?.autoInvoiceStores))).toHaveLength(11)
  expect(Object.keys(shop.settings.getSettings().autoInvoiceStores)).toHaveLength(11)
})

test('an answer for the last account never reaches the next one', async () => {
  const other = { ...structuredClone(backend.account), user: { ...backend.account.user, userId: 'other' } }
  backend.accounts.push(other)
  const shop = computer('shop', { automationOwner: true })
  shop.settings.setSettings({ autoInvoiceDefault: false, theme: 'dark' })
  await shop.signIn()

  backend.site.fail('GET /app-settings', { delayMs: 50, times: 1 })
  // Makes the late answer look newer than anything known. If it reached the next account, its
  // snapshot would show 9 instead of the 1 of its own first settings.
  backend.account.appSettings.version = 9
  const late = shop.sync.triggerSync()
  await backend.site.arrived('GET /app-settings', 2)
  shop.sync.stop()
  // Both are awaited together, so the second account starts while the first one's answer is still
  // under way. `theme` stays dark because it belongs to the computer and not to an account.
  await Promise.all([late, shop.signIn(other)])
  expect(shop.settings.getSettings()).toMatchObject({ autoInvoiceDefault: true, theme: 'dark' })
  expect(other.appSettings.settings).toMatchObject({ autoInvoiceDefault: true })
  expect(shop.sync.snapshot()).toMatchObject({ userId: 'other', version: 1 })
})

test('a full disk at the change of accounts mixes nothing, and the next turn makes up for it', async () => {
  const other = { ...structuredClone(backend.account), user: { ...backend.account.user, userId: 'other' } }
  backend.accounts.push(other)
  const shop = computer('shop', { automationOwner: true })
  await shop.signIn()
  shop.settings.setSettings({ autoInvoiceDefault: false })
  await shop.sync.triggerSync()
  shop.sync.stop()

  const blocked = join(folder, 'shop/settings.json.tmp')
  // A folder with something in it, at the name of the temporary file, makes saving the settings
  // fail as a full disk would.
  mkdirSync(join(blocked, 'in-the-way'), { recursive: true })
  await shop.signIn(other)
  rmSync(blocked, { recursive: true })
  const chosen = { autoInvoiceDefault: true, autoCancelDefault: false }
  // The file still holds the first seller's false for `autoInvoiceDefault`. It must not show
  // through here, or the next turn would send it to the other account.
  expect(shop.settings.setSettings({ autoCancelDefault: false })).toMatchObject(chosen)
  await shop.sync.triggerSync()
  expect(shop.settings.getSettings()).toMatchObject(chosen)
  expect(other.appSettings.settings).toMatchObject(chosen)
  // Back at the first account its own values return: the false it had sent, and not the
  // `autoCancelDefault` chosen under the other one.
  await shop.signIn()
  expect(backend.account.appSettings.settings).toMatchObject({
    autoInvoiceDefault: false,
    autoCancelDefault: true,
  })
})

// Undefined stands for a deleted file, the other content for one that was cut off while being
// written.
test.each([undefined, '{"autoInvoiceDe'])(
  'lost settings (%j) come back from the backend',
  async (content) => {
    const before = computer('shop', { automationOwner: true })
    await before.signIn()
    before.settings.setSettings({ autoCancelStores: { s1: false } })
    await before.sync.triggerSync()

    const file = join(folder, 'shop/settings.json')
    if (content === undefined) rmSync(file)
    else writeFileSync(file, content)
    // A first run without a sign-in writes a file again, which must not hide the loss.
    computer('shop').settings.setSettings({ theme: 'dark' })
    // The state file has survived and its version still matches the backend's. Unless the loss is
    // noticed, nothing would call for fetching the values again.
    const after = computer('shop', { automationOwner: true })
    await after.signIn()
    expect(after.settings.getSettings()).toMatchObject({ theme: 'dark', autoCancelStores: { s1: false } })
  },
)

test('settings that vanish while nobody can read them come back, too', async () => {
  const before = computer('shop', { automationOwner: true })
  await before.signIn()
  before.settings.setSettings({ autoCancelStores: { s1: false } })
  await before.sync.triggerSync()
  const file = join(folder, 'shop/settings.json')
  const heal = makeUnreadable(file)
  const shop = computer('shop', { automationOwner: true })
  // Readable again but deleted before the store looks a second time, so it learns only at its
  // later attempt that there is nothing left to read.
  heal()
  rmSync(file)
  await shop.signIn()
  await shop.clock.advance(MINUTE)
  await shop.sync.triggerSync()
  expect(shop.settings.getSettings()).toMatchObject({ autoCancelStores: { s1: false } })
})

test('values that cannot be saved are fetched again', async () => {
  await computer('shop', { automationOwner: true }).signIn()
  const home = computer('home')
  Object.assign(backend.account.appSettings.settings ?? {}, { autoInvoiceDefault: false })
  const blocked = join(folder, 'home/settings.json.tmp')
  // Also creates home's data folder, which doesn't exist before the first start.
  mkdirSync(join(blocked, 'in-the-way'), { recursive: true })
  await home.signIn()
  // The value could not be saved, so it isn't in force either. The engine must not note the
  // version as received, or the next turn would skip it.
  expect(home.settings.getSettings().autoInvoiceDefault).toBe(true)
  expect(logged).toMatchObject([{ code: 'SYNC_FAILED' }])
  rmSync(blocked, { recursive: true })
  await home.sync.triggerSync()
  expect(home.settings.getSettings().autoInvoiceDefault).toBe(false)
})

// Valid JSON of the wrong shape, fields of the wrong types, and JSON that breaks off.
test.each(['[]', '{"userId":7,"version":"many","pending":[]}', '{"vers'])(
  'a foreign state file (%s) is as good as none',
  async (content) => {
    mkdirSync(join(folder, 'home'))
    writeFileSync(join(folder, 'home/settings-sync.json'), content)
    const home = computer('home')
    expect(home.sync.snapshot()).toEqual({ version: 0 })
    await home.signIn()
    // The sign-in replaces the foreign content. The version stays 0 because the account has no
    // settings and this computer is not the one to send the first.
    expect(JSON.parse(readFileSync(join(folder, 'home/settings-sync.json'), 'utf8'))).toEqual({
      userId: backend.account.user.userId,
      version: 0,
    })
  },
)
