import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runInNewContext } from 'node:vm'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { pageScript } from '../main/base/page-script'
import { ChromiumProcess } from '../platform/chromium/browser/browser-process'
import { type FakeServer, startFakeServer } from '../stand-ins/server'
import { trialShop } from '../stand-ins/trial'
import text from './trial?text'

const trial = pageScript<typeof import('./trial')>(text)
const { sites, login, loginUrl, homeUrl, accountUrl } = trialShop()
let folder: string
let server: FakeServer
let browser: ChromiumProcess

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'in-page-'))
  server = await startFakeServer(sites)
  browser = new ChromiumProcess({ folder, windowClass: 'in-page-test', standIns: server.address })
})
afterAll(async () => {
  await browser.close()
  await server.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

async function newSession() {
  const { browserContextId } = await (await browser.root()).send('Target.createBrowserContext')
  return browser.hiddenPage(browserContextId)
}

test('the built text needs nothing around it', () => {
  const exported: object = runInNewContext(text, Object.create(null))
  expect(Object.keys(exported)).toEqual(['fillField'])
})

test('a filled login form logs this session in on the whole shop, and no other one', async () => {
  const [page, other] = await Promise.all([newSession(), newSession()])
  await page.goto(homeUrl)
  expect(page.url()).toBe(loginUrl)
  expect(await page.evaluate(trial.call('fillField', '[name=nobody]', 'x'))).toBe(false)
  await page.evaluate(trial.call('fillField', '[name=name]', 'mina'))
  await page.evaluate(trial.call('fillField', '[name=password]', 'apple'))
  await Promise.all([
    page.waitForNavigation({ timeout: 5000 }),
    page.evaluate('document.querySelector("button").click()'),
  ])

  expect(login.calls('POST /login').map(({ body }) => body)).toEqual([{ name: 'mina', password: 'apple' }])
  expect(page.url()).toBe(homeUrl)
  expect(await page.evaluate(`fetch('${accountUrl}').then((answer) => answer.json())`)).toEqual({
    name: 'mina',
  })
  await other.goto(homeUrl)
  expect(other.url()).toBe(loginUrl)
})
