import { runInNewContext } from 'node:vm'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { pageScript } from '../main/base/page-script'
import { trialShop } from '../stand-ins/trial'
import { standInShell } from '../tools/testing/stand-in-shell'
import { until } from '../tools/until'
import text from './trial?text'

const trial = pageScript<typeof import('./trial')>(text)
const { sites, login, loginUrl, homeUrl, accountUrl } = trialShop()
let setup: Awaited<ReturnType<typeof standInShell>>

beforeAll(async () => {
  setup = await standInShell(sites, { browser: true })
})
afterAll(() => setup.close())

test('the built text needs nothing around it', () => {
  const exported: object = runInNewContext(text, Object.create(null))
  expect(Object.keys(exported)).toEqual(['fillField'])
})

test('a filled login form logs this session in on the whole shop, and no other one', async () => {
  const { openHiddenPage } = setup.shell
  const [page, other] = await Promise.all([openHiddenPage('persist:1'), openHiddenPage('persist:2')])
  await page.load(homeUrl)
  expect(page.url()).toBe(loginUrl)
  expect(await page.run(trial.call('fillField', '[name=nobody]', 'x'))).toBe(false)
  await page.run(trial.call('fillField', '[name=name]', 'mina'))
  await page.run(trial.call('fillField', '[name=password]', 'apple'))
  await page.run('document.querySelector("button").click()')
  await until(() => page.url() === homeUrl)

  expect(login.calls('POST /login').map(({ body }) => body)).toEqual([{ name: 'mina', password: 'apple' }])
  expect(await page.run(`fetch('${accountUrl}').then((answer) => answer.json())`)).toEqual({
    name: 'mina',
  })
  await other.load(homeUrl)
  expect(other.url()).toBe(loginUrl)
})
