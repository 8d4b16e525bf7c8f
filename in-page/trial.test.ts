import { runInNewContext } from 'node:vm'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { pageScript } from '../main/base/page-script'
import { testBrowser } from '../platform/chromium/test-browser'
import { type FakeServer, startFakeServer } from '../stand-ins/server'
import { trialShop } from '../stand-ins/trial'
import text from './trial?text'

const trial = pageScript<typeof import('./trial')>(text)
const { sites, login, loginUrl, homeUrl, accountUrl } = trialShop()
let server: FakeServer
let setup: Awaited<ReturnType<typeof testBrowser>>

beforeAll(async () => {
  server = await startFakeServer(sites)
  setup = await testBrowser({}, server.address)
})
afterAll(async () => {
  await setup.close()
  await server.stop()
})

async function newSession() {
  const { browser } = setup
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
  await Promise.all([page.waitForNavigation(), page.evaluate('document.querySelector("button").click()')])

  expect(login.calls('POST /login').map(({ body }) => body)).toEqual([{ name: 'mina', password: 'apple' }])
  expect(page.url()).toBe(homeUrl)
  expect(await page.evaluate(`fetch('${accountUrl}').then((answer) => answer.json())`)).toEqual({
    name: 'mina',
  })
  await other.goto(homeUrl)
  expect(other.url()).toBe(loginUrl)
})
