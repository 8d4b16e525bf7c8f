/*
 * Runs the home in a browser page on top of a fake backend and checks what a seller would see
 * there. A test first prepares the backend or single handlers, then opens the stage, then acts by
 * pressing, typing or pushing events with `tell`, and at last reads the page or the calls that
 * reached the backend. Expressions in strings run inside the page, so they see its document and
 * not the variables of the test. Where the order of arrival matters, a handler's promise is held
 * back and released by hand through `answer`.
 */
import { expect, test } from 'vitest'
import { someNaverAccounts } from '../testing/center-accounts'
import { refusing } from '../testing/screen'
import { someBackend } from '../testing/fake-backend'
import { stage } from '../testing/test-stage'

/**
 * An expression and not a value: it is evaluated anew wherever it is used, so it gives the heading
 * of that moment.
 */
const title = `document.querySelector('h1').innerText`

test('keys lead through the pages, on a Korean keyboard too, and rest in fields and dialogs', async () => {
  const screen = await stage.open()
  const { keyboard } = screen.page
  await screen.sees('절전 방지')
  await keyboard.type('gs')
  await screen.holds(`${title} === '스토어'`)
  await keyboard.press('Tab')
  // The first Tab after the change of page lands on a control of the new page, not on the menu.
  expect(await screen.focused()).toBe('button + 스토어 추가')
  // Without "g" before it, a letter does nothing here.
  await keyboard.type('gxo')
  // With a Korean layout `key` holds a Hangul letter while `code` still names the physical key.
  // These two events are "g" and "q" by code only, so shortcuts that compared `key` alone would
  // miss them.
  await screen.page.evaluate(`for (const [key, code] of [['ㅎ', 'KeyG'], ['ㅂ', 'KeyQ']]) {
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key, code, bubbles: true }))
  }`)
  await screen.holds(`${title} === '문의관리'`)

  await keyboard.press('[')
  await screen.holds(`localStorage['kovela.navCollapsed'] === 'true'`)
  await screen.press('김선달')
  await screen.press('내 계정')
  // The text holds a page shortcut and the key that folds the menu. Both have to end up as plain
  // text in the field: the heading stays, and a second "[" taken as a shortcut would have changed
  // the remembered 'true'.
  await screen.type('이름', 'gs[')
  expect(await screen.page.evaluate(title)).toBe('내 계정')
  expect(await screen.page.evaluate(`localStorage['kovela.navCollapsed']`)).toBe('true')
})

test('the list of stores opens by itself when one needs something, and by hand on its page', async () => {
  const screen = await stage.open()
  const open = (isOpen: boolean) =>
    screen.holds(`(document.querySelector('.nav-stores') !== null) === ${isOpen}`)
  // A copy, so that the backend's own orders stay as they were and only the pushed snapshot has
  // the troubled store.
  const troubled = structuredClone(screen.backend.orders)
  troubled.stores[2] = { storeId: 'store-3', title: '별빛주방', state: 'logged-out' }
  // The login has to agree with the pushed snapshot. Opening the stores page can bring in the live
  // connection, which counts for more than a collected state.
  screen.backend.logins.set('store-3', 'logged-out')
  await screen.sees('절전 방지')
  await open(false)
  await screen.tell('orders', 'onUpdated', troubled)
  await open(true)
  // The label is the page's name and its count of one. The first press opens the page, and only
  // the next one, on the page itself, folds the list.
  await screen.press('스토어 1')
  await screen.press('스토어 1')
  await open(false)
  await screen.press('스토어 1')
  await open(true)
  // Folded by hand again, so that the last check proves something: on leaving the page the list
  // must come back by itself, as the store still needs the seller.
  await screen.press('스토어 1')
  await screen.press('주문관리')
  await open(true)
})

test('the menu tells stores of the same name apart while both need information', async () => {
  const backend = someBackend()
  const [first, second] = backend.stores
  // The rows are changed in place before the stage opens, so the first answer already has them.
  // The titles are equal and only the marketplace differs, which is what the entries must add to
  // the name.
  Object.assign(first!, { title: '새벽상회', marketplaceType: 'toss', missingInfo: ['오너클랜 계정'] })
  Object.assign(second!, { title: '새벽상회', marketplaceType: 'st11', missingInfo: ['오너클랜 계정'] })
  const screen = await stage.open({ backend })
  await screen.press('스토어')
  await screen.sees('새벽상회 · 토스쇼핑')
  await screen.sees('새벽상회 · 11번가')
})

test('the menu tells what the last collection found, not what the stores page saw before', async () => {
  const screen = await stage.open()
  const { orders } = screen.backend
  const collect = (state: 'ok' | 'logged-out', collectedAt: number) => {
    // The empty slot skips the third store, whose place the new finding takes. The other stores
    // stay as they are.
    const [first, second, , ...others] = orders.stores
    const stores = [first!, second!, { storeId: 'store-3', title: '별빛주방', state, collectedAt }, ...others]
    return screen.tell('orders', 'onUpdated', { ...orders, stores })
  }
  // While the list is closed there is no such entry, and the expression gives undefined instead of
  // throwing.
  const entry = `document.querySelector('.nav-store[title^="별빛주방"]')?.title`
  await screen.press('스토어')
  await screen.holds(`${entry}.endsWith('연결됨')`)
  await screen.press('주문관리')
  // The stores page has just seen this store connected. The later collection says otherwise, and
  // the menu has to believe it.
  await collect('logged-out', 1)
  await screen.holds(`${entry}?.endsWith('로그인 필요')`)

  // Now the other way round: the page itself finds the login lost, and a later collection that
  // went well has to clear it. With nothing left to do, the list closes.
  screen.backend.logins.set('store-3', 'logged-out')
  await screen.press('스토어')
  await screen.holds(`${entry}.endsWith('로그인 필요')`)
  await screen.press('주문관리')
  await collect('ok', 2)
  await screen.holds(`document.querySelector('.nav-stores') === null`)
  // Collected at 3, after the orders' 2, so the finding of the inquiries is the newer one and must
  // bring the warning back although the orders were fine.
  const lost = { storeId: 'store-3', title: '별빛주방', state: 'logged-out', collectedAt: 3 } as const
  await screen.tell('inquiries', 'onUpdated', { ...screen.backend.inquiries, stores: [lost] })
  await screen.holds(`${entry}?.endsWith('로그인 필요')`)
})

test('the menu tells of a lost login that the inquiries have met, also when a long board arrives late', async () => {
  const backend = someBackend()
  const lost = {
    storeId: 'store-3',
    title: '별빛주방',
    state: 'logged-out',
    collectedAt: Date.now() + 1,
  } as const
  // `slice(3)` drops the first three stores, and the lost one stands in their place. The fourth
  // and later ones stay.
  backend.inquiries.stores = [lost, ...backend.inquiries.stores.slice(3)]
  const [, , , fourth] = backend.orders.stores
  Object.assign(fourth!, { state: 'error', readAt: 1, collectedAt: Date.now() + 1 })
  // Does nothing until `get` is called, which puts the function that resolves the waiting promise
  // here. So `answer()` may only be called once the home has asked for its orders.
  let answer = () => {}
  const get = () => new Promise<typeof backend.orders>((resolve) => (answer = () => resolve(backend.orders)))
  const screen = await stage.open({ backend, handlers: { orders: { get } } })
  // The chip shows that the inquiries are in while the board is still held back. Only then is the
  // board let through, which makes it the later of the two.
  await screen.holds(`document.querySelector('.inquiry-chip').hidden === false`)
  answer()
  // The separator stands in the title only with a count after it, so this waits for the board to
  // be drawn before the entry is read.
  await screen.holds(`document.querySelector('.nav-item').title.startsWith('주문관리 · ')`)
  const entry = `document.querySelector('.nav-store[title^="별빛주방"]')?.title`
  expect(await screen.page.evaluate(entry)).toMatch('로그인 필요')
  // The orders of another store can't be read, which the board says.
  expect(await screen.page.evaluate(`document.querySelector('.nav-item[title^="스토어"]').title`)).toBe(
    '스토어 · 1건',
  )
})

test('what is pushed between press and release loses no click', async () => {
  const backend = someBackend()
  // Another computer has the automatic work here, which gives the top bar the button that takes it
  // over. The last press of this test needs it.
  Object.assign(backend.lease, { owner: false, isOwner: false, ownerLabel: '가게 노트북' })
  const screen = await stage.open({ backend })
  await screen.sees('이 PC에서 처리')
  // A browser sends a click to an element only if the button went down and up on it. If the push
  // replaced the element in between, the new one would get the release alone and nothing would
  // happen.
  const pressWhile = async (selector: string, push: () => Promise<void>) => {
    const box = await (await screen.page.$(selector))?.boundingBox()
    if (!box) throw new Error(`No ${selector}.`)
    await screen.page.mouse.move(box.x + box.width / 2, box.y + box.height / 2)
    await screen.page.mouse.down()
    await push()
    await screen.page.mouse.up()
  }
  await pressWhile('.nav-item[title="상품관리"]', () =>
    screen.tell('orders', 'onUpdated', { ...backend.orders, orders: [] }),
  )
  await screen.holds(`${title} === '상품관리'`)
  // Shows that the push did redraw the menu: the count fell to 0 under the pressed mouse button.
  // Otherwise the press would have proved nothing.
  await screen.holds(`document.querySelector('.nav-item').title === '주문관리 · 0건'`)
  // Aims at the number within the chip, as this is the part that a push writes to.
  await pressWhile('.top-bar .inquiry-chip strong', () =>
    screen.tell('inquiries', 'onUpdated', backend.inquiries),
  )
  await screen.holds(`${title} === '문의관리'`)
  await pressWhile('.automation-chip button', () => screen.tell('automation', 'onChanged', backend.lease))
  await expect.poll(() => screen.calls('automation.claim')).toHaveLength(1)
})

test('a computer that could not take over the automatic work says so', async () => {
  const backend = someBackend()
  Object.assign(backend.lease, { owner: false, isOwner: false, ownerLabel: '가게 노트북' })
  const claim = refusing('NETWORK', '서버에 연결할 수 없습니다.')
  const screen = await stage.open({ backend, handlers: { automation: { claim } } })
  await screen.press('이 PC에서 처리')
  await screen.sees('서버에 연결할 수 없습니다.')
})

test('what was pushed wins over an older answer', async () => {
  // Filled when the home asks for its orders. Until `answer()` runs, that request stays open and
  // the pushed snapshot is the only one there.
  let answer = () => {}
  const backend = someBackend()
  const screen = await stage.open({
    backend,
    handlers: { orders: { get: () => new Promise((resolve) => (answer = () => resolve(backend.orders))) } },
  })
  await screen.sees('절전 방지')
  const { orders } = backend.orders
  await screen.tell('orders', 'onUpdated', { ...backend.orders, orders: orders.slice(0, 2) })
  await screen.holds(`document.querySelector('.nav-item').title === '주문관리 · 2건'`)
  // The older answer has all orders, so the count would rise above 2 if it were taken.
  answer()
  // Serves as a marker. Reading the count right after `answer()` could come too early to notice an
  // overwrite; once the chip has gone, a later message has already been drawn.
  await screen.tell('inquiries', 'onUpdated', { ...backend.inquiries, inquiries: [] })
  await screen.holds(`document.querySelector('.inquiry-chip').hidden`)
  expect(await screen.page.evaluate(`document.querySelector('.nav-item').title`)).toBe('주문관리 · 2건')
})

test('the launch question is answered once, however it is closed', async () => {
  const backend = someBackend()
  backend.settings.launchAtLoginAsked = false
  const screen = await stage.open({ backend })
  await screen.sees('자동으로 실행할까요?')
  // Escape counts as an answer too: the expected call saves `launchAtLogin` as true together with
  // the mark that the question was asked. The exact list allows no second call.
  await screen.page.keyboard.press('Escape')
  await screen.misses('자동으로 실행할까요?')
  await expect
    .poll(() => screen.calls('app.setSettings'))
    .toEqual([[{ launchAtLogin: true, launchAtLoginAsked: true }]])
})

test('a seller without a store is led to adding one, after the launch question', async () => {
  const backend = someBackend({ stores: 0 })
  backend.settings.launchAtLoginAsked = false
  // Nobody has the automatic work, which the check for the monitoring text below depends on.
  Object.assign(backend.lease, { owner: false, isOwner: false, vacant: true })
  const screen = await stage.open({ backend })
  await screen.sees('연결할 마켓을 선택하세요')
  // Nobody works by itself where there is nothing to do, which is no reason for a warning.
  expect(await screen.text()).not.toContain('모니터링 모드')
  // The form for adding a store already lies behind the question, but the guide has to wait until
  // the question is closed. Two dialogs at once would cover each other.
  expect(await screen.text()).not.toContain('코벨라 시작하기')
  await screen.press('확인')
  await screen.sees('코벨라 시작하기')
  // Whoever looks around first finds the way back on the empty pages.
  await screen.press('스토어 추가 시작')
  // Both pages have nothing to show without a store, and the button on each must lead back to the
  // same form.
  for (const page of ['상품관리', '주문관리']) {
    await screen.press(page)
    await screen.sees('연결된 스토어가 없습니다.')
    await screen.press('+ 스토어 추가')
    await screen.sees('연결할 마켓을 선택하세요')
  }
})

test('a seller without a store is also led when the page hears of the list before its answer', async () => {
  let answer = () => {}
  // The executor of a promise runs at once, so `answer` is ready before the list is asked for,
  // unlike a resolver that is set inside a handler.
  const late = new Promise<void>((resolve) => (answer = resolve))
  const list = async () => {
    await late
    return []
  }
  const screen = await stage.open({ backend: someBackend({ stores: 0 }), handlers: { stores: { list } } })
  await screen.sees('절전 방지')
  // The pushed empty list overtakes the answer. The guide must still appear afterwards, so a push
  // may not use up the moment at which it is decided.
  await screen.tell('stores', 'onUpdated', [])
  answer()
  await screen.sees('코벨라 시작하기')
})

test('unsaved edits are left only after a question, whoever asks for another page', async () => {
  const screen = await stage.open({
    handlers: { smartstore: { listAccountChannels: someNaverAccounts } },
  })
  await screen.press('스토어')
  await screen.press('+ 스토어 추가')
  await screen.press('스마트스토어')
  // Choosing an account is what makes the form count as edited. Without this step no question
  // would come up.
  await screen.press('초승달문구 선택')
  screen.agrees = false
  // Comes from outside the page: the home turns 'new' into the orders page with that filter. It
  // has to pass the same question as a press in the menu.
  await screen.tell('app', 'onNavigate', 'new')
  await expect.poll(() => screen.questions).toHaveLength(1)
  expect(await screen.page.evaluate(title)).toBe('스토어')
  screen.agrees = true
  await screen.press('주문관리')
  await screen.holds(`${title} === '주문관리'`)
  // One question for each attempt: the refused one above and the agreed one here.
  expect(screen.questions).toHaveLength(2)
})

test('the title of the window, which the taskbar shows, tells how much waits for the seller', async () => {
  const screen = await stage.open()
  // The zero comes second on purpose, as the title then has a number to lose.
  for (const [count, shown] of [
    [3, '(3) 코벨라'],
    [0, '코벨라'],
  ] as const) {
    await screen.tell('app', 'onOpenCount', count)
    expect(await screen.page.evaluate('document.title')).toBe(shown)
  }
})

test('an enlarged page keeps every control within reach', async () => {
  // Without a user the stage starts at the login, so the forms before the home are measured as
  // well.
  const screen = await stage.open({ backend: { ...someBackend(), user: undefined } })
  // The usual window of 1180 by 760 at 150 %.
  await screen.page.setViewport({ width: 787, height: 507 })
  await screen.press('회원가입')
  await screen.sees('코벨라 회원가입')
  expect(await screen.outOfReach()).toBe('')
  await screen.press('로그인으로 돌아가기')
  await screen.type('이메일', 'mina@example.com')
  await screen.type('비밀번호', 'moon-rabbit')
  await screen.page.keyboard.press('Enter')
  await screen.sees('충전식 전동드릴')
  expect(await screen.outOfReach()).toBe('')
  const version = `document.querySelector('.version-button').getBoundingClientRect()`
  // Half of 1180 by 760, which is what remains of the usual window at 200 %. The button must end
  // within the window and keep more than 40 px, so it can't pass by shrinking to nothing.
  await screen.page.setViewport({ width: 590, height: 380 })
  await screen.holds(`${version}.right <= innerWidth && ${version}.width > 40`)
  await screen.page.setViewport({ width: 787, height: 507 })
  const width = `document.querySelector('.order-table').clientWidth`
  const before = await screen.page.evaluate(width)
  for (const key of ['j', 'Enter'] as const) await screen.page.keyboard.press(key)
  await screen.sees('주문 상세')
  // The same width as before: in a window this narrow the details must not take room from the
  // table.
  expect(await screen.page.evaluate(width)).toBe(before)
  await screen.press('스토어')
  await screen.press('+ 스토어 추가')
  await screen.sees('연결할 마켓을 선택하세요.')
  expect(await screen.outOfReach()).toBe('')
})

test('the smallest window shows an order’s details and the steps of all orders side by side', async () => {
  const screen = await stage.open()
  await screen.page.setViewport({ width: 960, height: 600 })
  await screen.sees('충전식 전동드릴')
  for (const key of ['j', 'Enter'] as const) await screen.page.keyboard.press(key)
  // Side by side means that the table ends before the details begin. Equal `scrollWidth` and
  // `clientWidth` mean that no column of the table is cut off or has to be scrolled to.
  await screen.holds(`(() => {
    const [table, detail] = ['.order-table', '.order-detail'].map((part) => document.querySelector(part))
    const [{ right }, { left, width }] = [table, detail].map((part) => part.getBoundingClientRect())
    return width > 0 && right <= left && table.scrollWidth === table.clientWidth
  })()`)

  // For that the menu has folded by itself, which isn't remembered.
  const menu = `document.querySelector('.side-menu').clientWidth`
  // A key that was never stored reads as undefined here, which tells folding by itself from a
  // choice of the seller.
  await screen.holds(`${menu} < 100 && localStorage['kovela.navCollapsed'] === undefined`)
  await screen.page.keyboard.press('[')
  await screen.holds(`${menu} > 100`)
  await screen.page.keyboard.press('[')
  await screen.holds(`${menu} < 100`)
  // Folded, it has no room for the stores to choose from.
  const stores = `document.querySelector('[data-order-control="nav:stores"]')`
  await screen.page.evaluate(`${stores}.click()`)
  await screen.holds(`${title} === '스토어'`)
  // The same control does two things in the folded menu: the first click opened the page, and this
  // one, on the page already, unfolds the menu to show the stores.
  await screen.page.evaluate(`${stores}.click()`)
  await screen.holds(`${menu} > 100 && document.querySelector('.nav-store').clientWidth > 100`)
  await screen.page.setViewport({ width: 1440, height: 900 })
  // The key was pressed twice and the menu unfolded by a click, yet nothing of it was stored. What
  // happens in the small window must not decide about the wide one.
  await screen.holds(`${menu} > 100 && localStorage['kovela.navCollapsed'] === undefined`)
})

/** The controls around which the ring of the focus doesn't fit. */
const cutRings = `[...document.querySelectorAll('button, a[href], input, select, textarea, summary')].filter((one) => {
  one.focus()
  if (document.activeElement !== one) return false
  let area = one.parentElement
  while (area !== document.body && getComputedStyle(area).overflowY === 'visible') area = area.parentElement
  const { outlineOffset, outlineWidth } = getComputedStyle(one)
  const ring = parseFloat(outlineOffset) + parseFloat(outlineWidth)
  const { left, top, right, bottom } = one.getBoundingClientRect()
  const room = area.getBoundingClientRect()
  return left - ring < room.left || top - ring < room.top || right + ring > room.right || bottom + ring > room.bottom
}).map((one) => one.ariaLabel || one.innerText || one.title)`

test.each(['주문관리', '상품관리', '문의관리', '스토어', '앱 설정'])(
  'on the page %s the keyboard shows its whole ring',
  async (page) => {
    const screen = await stage.open({ width: 1180 })
    await screen.press(page)
    // The rings are measured once and at once, so the wanted page has to stand there first.
    await screen.holds(`${title} === '${page}'`)
    // Only after a key does the browser draw rings.
    await screen.page.keyboard.press('Tab')
    // `cutRings` focuses the controls one after the other and compares them with the nearest area
    // that clips. With an offset of 2 px and a width of 2 px, a control needs 4 px of room on all
    // sides. A failure lists the names.
    expect(await screen.page.evaluate(cutRings)).toEqual([])
  },
)

test('light and dark follow the system until the seller chooses', async () => {
  const screen = await stage.open({ theme: 'light' })
  await screen.sees('절전 방지')
  // Changes the preference of the system while the page is open. The theme has to follow without a
  // reload.
  await screen.page.emulateMediaFeatures([{ name: 'prefers-color-scheme', value: 'dark' }])
  await screen.holds(`document.documentElement.dataset.theme === 'dark'`)
})

test('the status bar tells of every change of the settings, and leads to where they are made', async () => {
  const screen = await stage.open()
  const item = (name: string) => `document.querySelector('[aria-label="${name}"]') !== null`
  await screen.holds(item('자동 채우기 5개 스토어 켜짐, 3개 꺼짐'))
  // No store is left in `autoFillStores`, so the label drops its numbers and says only that
  // filling is off.
  await screen.tell('app', 'onSettingsUpdated', {
    ...screen.backend.settings,
    autoFillStores: {},
    preventSleep: false,
  })
  await screen.holds(item('자동 채우기 꺼짐'))
  await screen.press('컴퓨터 절전 방지 꺼짐')
  await screen.holds(`${title} === '앱 설정'`)
})

test('a refused setting is told until it is saved', async () => {
  const screen = await stage.open({
    handlers: { app: { setSettings: refusing('DISK', '저장 공간이 없습니다') } },
  })
  await screen.press('앱 설정')
  await screen.press('시스템 알림 표시')
  await screen.sees('저장 공간이 없습니다')
  // The press had cleared the box. After the refusal it must show what is really saved, which is
  // still on.
  expect(await screen.page.evaluate(`findControl('시스템 알림 표시').checked`)).toBe(true)
  // Replaces the handler while the screen stays open. The patch is laid over the saved settings
  // because the caller expects the whole record back.
  screen.answer({ app: { setSettings: (patch) => ({ ...screen.backend.settings, ...patch }) } })
  await screen.press('시스템 알림 표시')
  await screen.misses('저장 공간이 없습니다')
  expect(await screen.page.evaluate(`findControl('시스템 알림 표시').checked`)).toBe(false)
})

test('a check for updates shows that it ran; one that waits for the seller restarts', async () => {
  const screen = await stage.open()
  const shows = (text: string) =>
    screen.holds(`document.querySelector('.version-button').innerText.trim() === '${text}'`)
  await screen.press('코벨라 버전 1.8.0')
  // The passing state is checked before the result, so a check that ends without a visible sign of
  // running would fail here.
  await shows('확인 중…')
  await shows('최신 버전')
  await screen.tell('updates', 'onUpdated', {
    currentVersion: '1.8.0',
    status: 'downloading',
    message: '',
    percent: 41.6,
  })
  // 41.6 percent is shown rounded, as 42.
  await shows('받는 중 42%')
  await screen.tell('updates', 'onUpdated', {
    currentVersion: '1.8.0',
    status: 'ready',
    message: '',
    version: '1.9.0',
  })
  await screen.press('코벨라 버전 1.8.0, 새 버전 준비됨 · 재시작')
  await expect.poll(() => screen.calls('updates.restart')).toHaveLength(1)
})

test('a new name stands in the top bar at once; a refused password keeps what was typed', async () => {
  const screen = await stage.open({
    handlers: { auth: { changePassword: refusing('WRONG_PASSWORD', '현재 비밀번호가 다릅니다') } },
  })
  await screen.press('김선달')
  await screen.press('내 계정')
  const canSave = `!document.querySelector('.settings-section .filled').disabled`
  // Adds a space to the name. That changes nothing worth saving, so the button has to stay off
  // until the next letters make it '김선달 님'.
  await screen.type('이름', ' ')
  expect(await screen.page.evaluate(canSave)).toBe(false)
  await screen.type('이름', '님')
  await screen.press('저장')
  await screen.sees('저장했습니다.')
  expect(screen.calls('auth.updateProfile')).toEqual([[{ name: '김선달 님' }]])
  expect(await screen.page.evaluate(`document.querySelector('.user-menu').innerText`)).toContain('김선달 님')

  await screen.type('현재 비밀번호', 'old-password')
  await screen.type('새 비밀번호 (8~128자)', 'new-password')
  // Differs from the new password in its last letter only. Backspace and "d" below put it right,
  // which works because the focus has stayed in this field.
  await screen.type('새 비밀번호 확인', 'new-passwort')
  await screen.press('비밀번호 변경')
  await screen.sees('새 비밀번호와 확인이 다릅니다.')
  await screen.page.keyboard.press('Backspace')
  await screen.page.keyboard.type('d')
  await screen.page.keyboard.press('Enter')
  await screen.sees('현재 비밀번호가 다릅니다')
  // A single call, although the form was sent twice: the two unequal passwords were stopped before
  // they reached the backend.
  expect(screen.calls('auth.changePassword')).toEqual([
    [{ currentPassword: 'old-password', newPassword: 'new-password' }],
  ])
  expect(await screen.focused()).toBe('textbox 현재 비밀번호')
})
