import { expect, test } from 'vitest'
import { refusing } from '../testing/screen'
import { someBackend } from '../testing/fake-backend'
import { stage } from '../testing/test-stage'
import ui from '../testing/ui?text'

const shown = (title: string) => `document.querySelector('.store-title h2')?.innerText === '${title}'`
const remembered = `localStorage['kovela.selectedStore']`

test('the page opens on the store chosen last, or on the first that works', async () => {
  const screen = await stage.open({ stored: { 'kovela.selectedStore': 'store-4' } })
  await screen.press('스토어')
  await screen.holds(shown('솔방울캠핑'))
  // Once for the menu and once for the notices: the page uses the menu's answer.
  expect(screen.calls('stores.list')).toHaveLength(2)
  await screen.press('은하잡화')
  await screen.holds(shown('은하잡화'))
  expect(await screen.page.evaluate(remembered)).toBe('store-5')

  await screen.press('주문관리')
  screen.backend.stores = screen.backend.stores.filter(({ storeId }) => storeId !== 'store-5')
  await screen.press('스토어')
  await screen.holds(shown('달토끼상점'))
})

test('a store can be chosen while the list is read, and stays when that fails', async () => {
  const screen = await stage.open()
  await screen.press('스토어')
  await screen.holds(shown('달토끼상점'))
  await screen.press('주문관리')
  let fail = () => {}
  const late = new Promise<never>((_, reject) => (fail = () => reject(new Error('offline'))))
  screen.answer({ stores: { list: () => late } })
  await screen.press('스토어')
  await screen.press('은하잡화')
  await screen.holds(shown('은하잡화'))
  fail()
  await screen.page.evaluate(`new Promise((resolve) => setTimeout(resolve, 50))`)
  expect(await screen.page.evaluate(shown('은하잡화'))).toBe(true)
  // The menu keeps the stores that it knew.
  await screen.press('솔방울캠핑')
  await screen.holds(shown('솔방울캠핑'))
})

test('the page follows each new list: after a failure, and after changes on another computer', async () => {
  const screen = await stage.open({ handlers: { stores: { list: refusing('HTTP_429', '요청이 많습니다') } } })
  await screen.press('스토어')
  await screen.sees('요청이 많습니다')
  screen.answer({ stores: { list: () => screen.backend.stores } })
  await screen.tell('stores', 'onUpdated', screen.backend.stores)
  await screen.holds(shown('달토끼상점'))
  const rest = screen.backend.stores.filter(({ title }) => title !== '달토끼상점')
  screen.backend.stores = [...rest, { ...rest[0]!, storeId: 'new', title: '새벽시장' }]
  await screen.tell('stores', 'onUpdated', screen.backend.stores)
  await screen.misses('달토끼상점')
  await screen.press('새벽시장')
  await screen.holds(shown('새벽시장'))
})

test('the first visit does not bring back what the stores were at the start', async () => {
  const screen = await stage.open()
  await screen.sees('절전 방지')
  screen.backend.stores = screen.backend.stores.filter(({ title }) => title !== '은하잡화')
  await screen.tell('stores', 'onUpdated', screen.backend.stores)
  await screen.press('스토어')
  await screen.holds(shown('달토끼상점'))
  expect(await screen.text()).not.toContain('은하잡화')
})

test('a store is deleted only by its exact name; a refusal keeps the dialog', async () => {
  const screen = await stage.open({ backend: someBackend({ stores: 1 }) })
  await screen.press('스토어')
  await screen.press('스토어 삭제')
  const canDelete = `!document.querySelector('dialog .danger.main').disabled`
  await screen.type('삭제할 스토어 이름', '달토끼상점 ')
  expect(await screen.page.evaluate(canDelete)).toBe(false)
  await screen.page.keyboard.press('Enter')
  await screen.page.keyboard.press('Backspace')
  expect(await screen.page.evaluate(canDelete)).toBe(true)
  screen.answer({ stores: { delete: refusing('NETWORK', '서버에 연결하지 못했습니다.') } })
  await screen.page.keyboard.press('Enter')
  await screen.sees('서버에 연결하지 못했습니다.')

  screen.answer({ stores: { delete: () => void (screen.backend.stores = []) } })
  await screen.page.keyboard.press('Enter')
  await screen.sees('스토어를 연결하세요')
  expect(await screen.focused()).toBe('button + 스토어 추가')
  expect(screen.calls('stores.delete')).toEqual([['store-1'], ['store-1']])
  expect(await screen.page.evaluate(remembered)).toBe(undefined)
})

test('set-up steps are judged anew when a login changes, not when it is first seen', async () => {
  const screen = await stage.open()
  await screen.press('스토어')
  await screen.holds(`document.querySelector('.store-title .chip')?.innerText === '연결됨'`)
  await screen.page.evaluate(
    `globalThis.judged = 0; addEventListener('kovela:setup-changed', () => judged++)`,
  )
  const statuses = () => screen.calls('smartstore.status').length
  const collectAnew = async (state: 'ok' | 'logged-out') => {
    const before = statuses()
    const orders = structuredClone(screen.backend.orders)
    if (orders.stores[2]) orders.stores[2].state = state
    await screen.tell('orders', 'onUpdated', orders)
    await expect.poll(statuses).toBeGreaterThanOrEqual(before + 8)
  }
  screen.backend.logins.set('store-3', 'logged-out')
  await collectAnew('logged-out')
  await screen.holds('judged === 1')
  await collectAnew('ok')
  await screen.holds(`document.querySelector('.nav-store [data-state="logged-out"]') !== null`)
  expect(await screen.page.evaluate('judged')).toBe(1)

  // The store whose settings are open was logged out and in again elsewhere.
  screen.backend.logins.set('store-1', 'logged-out')
  await collectAnew('logged-out')
  await screen.sees('스마트스토어 로그인이 필요합니다')
  screen.backend.logins.delete('store-1')
  await collectAnew('ok')
  await screen.misses('스마트스토어 로그인이 필요합니다')
  await screen.holds(`findControl('로그아웃')?.disabled === false`)
})

test('a check by hand tells its outcome even when nothing changed', async () => {
  const backend = someBackend()
  backend.logins.set('store-1', 'logged-out')
  const screen = await stage.open({ backend })
  await screen.press('스토어')
  await screen.press('연결 다시 확인')
  await screen.sees('다시 확인했습니다 — 로그인이 필요합니다.')
  expect(await screen.focused()).toBe('button 연결 다시 확인')
  expect(screen.calls('smartstore.status').at(-1)).toEqual(['store-1', { manual: true }])
  // The button that stands out is the one that helps.
  const next = `[...document.querySelectorAll('.connection-banner .filled')].map((one) => one.innerText).join()`
  expect(await screen.page.evaluate(next)).toBe('스마트스토어 로그인')
  await screen.page.click('.connection-banner .filled')
  await screen.press('로그아웃')
  await screen.sees('스마트스토어 로그인이 필요합니다')
  expect(screen.calls('smartstore.login')).toEqual([['store-1', '달토끼상점']])
  expect(await screen.focused()).toBe('button 스마트스토어 로그인')
})

test('a center that takes long to open is opened once, and the button says so', async () => {
  let open = () => {}
  const openInCenter = () => new Promise<void>((resolve) => (open = resolve))
  const screen = await stage.open({ handlers: { smartstore: { openInCenter } } })
  await screen.press('스토어')
  await screen.press('스마트스토어센터 열기')
  await screen.press('여는 중…')
  open()
  await screen.sees('작업이 완료되었습니다.')
  expect(screen.calls('smartstore.openInCenter')).toHaveLength(1)
})

test('a switch of one store leaves those of the others as they were saved meanwhile', async () => {
  const screen = await stage.open()
  const { settings } = screen.backend
  await screen.press('스토어')
  await screen.sees('저장한 계정이 없어 자동 로그인을 할 수 없습니다')
  settings.autoLoginStores = { 'store-2': false }
  const autoLogin = '자동 로그인 — 로그인이 풀리면 저장한 아이디·비밀번호로 앱이 로그인합니다'
  await screen.press(autoLogin)
  await screen.misses('저장한 계정이 없어')
  await expect
    .poll(() => screen.calls('app.setSettings'))
    .toEqual([[{ autoLoginStores: { 'store-1': false, 'store-2': false } }]])

  screen.answer({ app: { setSettings: refusing('DISK', '저장 공간이 없습니다') } })
  await screen.press(autoLogin)
  await screen.sees('저장 공간이 없습니다')
  expect(await screen.page.evaluate(`document.querySelector('input[role=switch]').checked`)).toBe(false)
  expect(await screen.focused()).toBe(`switch ${autoLogin}`)
})

test('a saved account keeps its way of logging in until its name changes', async () => {
  const screen = await stage.open({
    handlers: { smartstore: { getCredential: () => ({ username: 'moon', method: 'commerce' }) } },
  })
  await screen.press('스토어')
  const save = async (name: string) => {
    await screen.press('계정 변경')
    await screen.type('아이디 또는 이메일', name)
    await screen.type('비밀번호', ' secret ')
    await screen.page.keyboard.press('Enter')
  }
  await save(' ')
  await screen.holds(`document.querySelector('.credential-form') === null`)
  await screen.sees('로그인 방식: 이메일·판매자 아이디')
  await save('light')
  await screen.sees('자동입력: moonlight')
  await screen.sees('로그인 방식: 아직 모름')
  expect(screen.calls('smartstore.saveCredential')).toEqual([
    ['store-1', 'moon', ' secret '],
    ['store-1', 'moonlight', ' secret '],
  ])

  screen.answer({
    smartstore: { clearCredential: refusing('SECRETS', '계정 저장본을 변경하지 못했습니다.') },
  })
  await screen.press('계정 변경')
  await screen.press('삭제')
  await screen.sees('계정 저장본을 변경하지 못했습니다.')
  screen.answer({ smartstore: { clearCredential: () => {} } })
  await screen.press('삭제')
  await screen.sees('자동입력: 없음')
})

test('the store of a page is chosen from those that work, and changed only when the page agrees', async () => {
  const backend = someBackend({ stores: 3 })
  if (backend.stores[0]) backend.stores[0].managedBy = 'web'
  const screen = await stage.open({ backend, stored: { 'kovela.selectedStore': 'store-1' } })
  await screen.sees('절전 방지')
  const run = (script: string) => screen.page.evaluate(script)
  await run(`{
    globalThis.changes = []
    globalThis.agrees = false
    globalThis.note = document.createElement('div')
    globalThis.selection = (${ui}).storeSelection(
      note, () => true, ({ storeId }) => changes.push(storeId), () => agrees, 'store-3')
  }`)
  await screen.holds(`changes.join() === 'store-3'`)
  await run(`selection.select('store-2'); selection.select('store-1')`)
  expect(await run(`[selection.selected(), ${remembered}]`)).toEqual(['store-3', 'store-3'])
  await run(`agrees = true; selection.select('store-2'); selection.select('store-2')`)
  // The preferred store counts for the first list only.
  await run(`selection.reload()`)
  expect(await run(`changes.join()`)).toBe('store-3,store-2,store-2')
  backend.stores = []
  await run(`selection.reload()`)
  expect(await run(`note.textContent`)).toBe('연결된 스토어가 없습니다.')
})
