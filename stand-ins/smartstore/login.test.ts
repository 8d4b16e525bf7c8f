import { afterAll, beforeAll, expect, test } from 'vitest'
import { standInSmartstore } from '.'
import { standInShell } from '../../tools/testing/stand-in-shell'
import { until } from '../../tools/until'
import type { WebPage, WebWindow } from '../../platform/shell'
import { doriNaver, hanaNaver, stores } from '../seed'
import { CENTER, LOGIN_PAGE } from './hosts'
import { INIT } from './test-caller'

const { sites, center, account } = standInSmartstore()
const hana = account(hanaNaver.naverId)
/**
 * Assigned in `beforeAll`, so `open` works inside a test but not while the file is being loaded.
 */
let setup: Awaited<ReturnType<typeof standInShell>>
beforeAll(async () => {
  setup = await standInShell(sites, { browser: true })
})
afterAll(() => setup.close())

/**
 * The partition decides which browser session a window belongs to. Windows with different names
 * log in separately, even to the same account.
 */
const open = (partition: string) =>
  setup.shell.openWindow({
    partition: `persist:${partition}`,
    title: 'login',
    width: 900,
    height: 700,
    show: false,
  })

/** Puts a text into a field as typing would. */
const type = (page: WebPage, field: string, text: string) =>
  page.run(`(() => {
    const field = document.querySelector(${JSON.stringify(field)})
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(field, ${JSON.stringify(text)})
    field.dispatchEvent(new Event('input', { bubbles: true }))
  })()`)

const headers = { accept: 'application/json, text/html', 'content-type': 'application/json' }
/**
 * Fetches from inside the page, so the call carries the cookies of that page's session. `path` and
 * `method` are put between quotes as they are and must not contain any. A GET gets no body because
 * `fetch` throws on one; the returned `path` is the one after redirects.
 */
const ask = (page: WebPage, path: string, method = 'GET') =>
  page.run<any>(`fetch('${path}', { method: '${method}', headers: ${JSON.stringify(headers)},
    body: '${method}' === 'GET' ? undefined : '{}' }).then(async (answer) =>
      ({ status: answer.status, path: new URL(answer.url).pathname, text: await answer.text() }))`)

const shown = (page: WebPage) => page.run<string>('document.querySelector("h1").textContent')
/**
 * The address can be right before the page has drawn its headline, so both are awaited. A script
 * may fail while the page is changing; that counts as "not yet" and is tried again.
 */
const arrived = (page: WebPage) =>
  until(async () => page.url() === `${CENTER}/#/home/dashboard` && (await shown(page).catch(() => '')) !== '')

test('a commerce ID logs in, and each browser session works in a store of its own choice', async () => {
  const login = async (partition: string) => {
    const { page } = open(partition)
    await page.load(LOGIN_PAGE)
    await until(() => page.run('document.querySelector("main input") !== null'))
    // Sets the value without an `input` event. The page must not take this for typing, which is
    // why the button is still expected to be disabled once the ID is there.
    await page.run(`document.querySelector('[type=password]').value = 'put there by a script'`)
    await type(page, '[name=loginId]', hana.commerceId)
    expect(await page.run('document.querySelector("main button").disabled')).toBe(true)
    await type(page, '[type=password]', hana.password)
    await page.run('document.querySelector("main button").click()')
    await arrived(page)
    return page
  }
  // The same account logs in twice at once; the rest of the test depends on these being two
  // independent sessions.
  const [page, other] = await Promise.all([login('one'), login('two')])

  const channels = JSON.parse((await ask(page, '/api/login/channels')).text)
  expect(channels.map((channel: { accountId: string }) => channel.accountId)).toEqual([
    stores[0].naverAccountId,
    stores[1].naverAccountId,
  ])
  // Moves just the first window's session to the second store.
  const { roleNo, channelNo } = channels[1]
  const query = new URLSearchParams({ roleNo, channelNo, url: `${CENTER}/#/home/dashboard` })
  expect(await ask(page, `/api/login/change-channel?${query}`, 'POST')).toMatchObject({ status: 200 })

  const work = async (at: WebPage) => (await ask(at, '/o/v3/n/sale/delivery')).text
  // The two stores' pages are searched for differently quoted data: `String.raw` keeps the
  // backslashes that the first search needs, the second looks for plain quotes.
  expect(await work(page)).toContain(String.raw`\"merchantNo\":\"${hana.channels[1]?.merchantNo}\"`)
  expect(await work(other)).toContain(`"merchantNo":"${hana.channels[0]?.merchantNo}"`)
  // The open page keeps the old store's headline until it is loaded again. The added query makes
  // that a real load, which a change after the `#` would not be.
  expect(await shown(page)).toBe(stores[0].title)
  await page.load(`${CENTER}/?again`)
  expect(await shown(page)).toBe(stores[1].title)

  // If the event did not exist, `?.` would skip it silently, and the expected 401 would then fail
  // the test.
  center.events.get('login-ends')?.run({ naverId: hana.naverId })
  expect(await ask(page, INIT)).toMatchObject({ status: 401 })
})

test('a Naver ID logs in through its popup, with the second factor where the account asks for it', async () => {
  const dori = account(doriNaver.naverId)
  dori.mode = 'two-factor'
  const { page } = open('three')
  const popups: WebWindow[] = []
  // Both handlers are set before the click, so the popup cannot open unnoticed.
  page.onWindowOpen(() => ({ show: false }))
  page.onPopup((popup) => popups.push(popup))
  await page.load(LOGIN_PAGE)
  await until(() => page.run('document.querySelector("main input") !== null'))
  // Without a user gesture a browser may block the popup.
  await page.run('document.querySelectorAll("main button")[1].click()', { userGesture: true })
  await until(() => popups[0]?.page.run('document.querySelector("#pw") !== null').catch(() => false))
  const popup = popups[0]!

  // Found by its ID because in a selector the dot of `log.login` would start a class name.
  const submit = `document.getElementById('log.login').click()`
  await type(popup.page, '#id', dori.naverId)
  await type(popup.page, '#pw', 'wrong')
  await popup.page.run(submit)
  await until(() =>
    popup.page.run('document.querySelector("[role=alert]").textContent !== ""').catch(() => false),
  )
  // The form comes back empty after a wrong password, so the ID has to be typed again too.
  await type(popup.page, '#id', dori.naverId)
  await type(popup.page, '#pw', dori.password)
  await popup.page.run(submit)
  await until(() => popup.page.url().includes('/two-step'))
  await until(() => popup.page.run('document.querySelector("[name=number]") !== null').catch(() => false))
  await type(popup.page, '[name=number]', '123456')
  await popup.page.run('document.querySelector("button").click()')

  await until(() => popup.isDestroyed())
  await arrived(page)
  expect(await shown(page)).toBe(stores[2].title)
})
