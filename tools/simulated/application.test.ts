import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { systemClock as clock } from '../../main/base/clock'
import { standInBackend } from '../../stand-ins/backend'
import { standInOwnerclan } from '../../stand-ins/ownerclan'
import { hanaNaver, seller, stores } from '../../stand-ins/seed'
import { standInSmartstore } from '../../stand-ins/smartstore'
import { loginCookie } from '../testing/stand-in-shell'
import { connectionOver } from './connection'
import { SimulatedDesktop } from './desktop'
import { Network } from './network'

const [living] = stores
const smartstore = standInSmartstore()
const backend = standInBackend()
const sites = [...backend.sites, ...standInOwnerclan().sites, ...smartstore.sites]
const network = new Network({ clock, sites })
const dataFolder = mkdtempSync(join(tmpdir(), 'simulated-application-'))
afterAll(() => rmSync(dataFolder, { recursive: true }))
// On a busy machine the first import takes longer than a test's time limit.
beforeAll(() => import('../../main/app/assemble'), 60_000)

async function open(saved: ReturnType<SimulatedDesktop['savedCookies']>) {
  const { start } = await import('../../main/app/start')
  const desktop = new SimulatedDesktop({ clock, network, saved })
  const line = { launchedAtLogin: false, asInstalled: false, quickPace: true }
  await start(
    desktop,
    line,
    { page: '', assets: '', bridge: 'bridge.js', dataFolder },
    { connection: connectionOver(network) },
  )
  return desktop
}

const quit = ({ app }: SimulatedDesktop) =>
  new Promise<void>((resolve) => {
    app.onWillQuit(resolve)
    app.quit()
  })

test('the whole application lives on it: it collects orders, quits, and finds its logins again', async () => {
  const partition = 'persist:naver-1'
  const slots = [{ slotId: '1', partition, createdAt: 1, channelHashes: [] }]
  writeFileSync(join(dataFolder, 'naver-sessions.json'), JSON.stringify({ slots, mapping: {} }))
  const login = { ...loginCookie(smartstore.logIn(hanaNaver.naverId)), expires: clock.now() / 1000 + 3600 }

  const first = await open(new Map([[partition, [login]]]))
  await first.appWindow.call('auth:signIn', seller.email, seller.password, true)
  await first.appWindow.call('orders:refresh')
  const order = expect.objectContaining({ storeId: living.storeId })
  await expect
    .poll(() => first.appWindow.call('orders:get'))
    .toMatchObject({ data: { orders: expect.arrayContaining([order]) } })
  await quit(first)

  const next = await open(first.savedCookies())
  expect(await next.appWindow.call('auth:restore')).toMatchObject({ data: { email: seller.email } })
  expect(await next.appWindow.call('smartstore:status', living.storeId)).toMatchObject({
    data: { state: 'logged-in' },
  })

  // Automatic work begins with what the seller has switched off elsewhere meanwhile.
  await next.appWindow.call('automation:claim')
  const { appSettings } = backend.account
  await expect.poll(() => appSettings.version).toBeGreaterThan(0)
  Object.assign(appSettings.settings ?? {}, { autoCancelDefault: false })
  appSettings.version++
  const start = performance.now()
  await next.appWindow.call('orders:refresh')
  await expect
    .poll(() => next.appWindow.call('app:getSettings'))
    .toMatchObject({ data: { autoCancelDefault: false } })
  // By itself it asks once a minute.
  expect(performance.now() - start).toBeLessThan(40_000)
  await quit(next)
})

test('a page that could not read the stores gets them with the next list, also when nothing has changed', async () => {
  const desktop = await open(new Map())
  const page = desktop.appWindow
  await page.call('auth:signIn', seller.email, seller.password, true)
  await page.call('stores:list')
  const told = vi.spyOn(page, 'emit')
  backend.site.fail('GET /stores', { status: 503, times: 1 })
  expect(await page.call('stores:list')).toMatchObject({ ok: false })
  await page.call('orders:refresh')
  const rows = expect.arrayContaining([expect.objectContaining({ storeId: living.storeId })])
  await expect.poll(() => told.mock.calls).toContainEqual(['stores:updated', rows])
  await quit(desktop)
})
