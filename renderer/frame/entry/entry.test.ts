import { expect, test } from 'vitest'
import { refusing } from '../../testing/screen'
import { someBackend } from '../../testing/fake-backend'
import { stage } from '../../testing/test-stage'

const offline = { auth: { restore: refusing('NETWORK', '서버에 연결할 수 없습니다') } }
const signedOut = () => ({ ...someBackend(), user: undefined })
const signedIn = () => {
  const { user } = someBackend()
  if (!user) throw new Error('Nobody there.')
  return { user, credentialSaved: false }
}

test('a backend that cannot be reached is tried for two minutes, then once a minute', async () => {
  const screen = await stage.open({ handlers: offline, haste: 120 })
  await screen.holds(`document.body.innerText.includes('서버에 연결할 수 없습니다')
    && !document.body.innerText.includes('자동으로 다시 시도합니다')`)
  expect(screen.calls('auth.restore')).toHaveLength(25)

  const answers = [refusing('MAINTENANCE', '점검 중입니다'), () => screen.backend.user]
  screen.answer({ auth: { restore: () => answers.shift()?.() } })
  // Nobody may be there to press the button.
  await screen.sees('절전 방지')
  expect(screen.calls('auth.restore')).toHaveLength(27)
})

test('a network that comes back is used at once, and only by the newest try', async () => {
  const screen = await stage.open({ handlers: offline })
  await screen.press('다시 시도')
  await screen.holds(`document.body.innerText.includes('자동으로 다시 시도합니다')`)
  expect(screen.calls('auth.restore')).toHaveLength(2)
  const online = async () => {
    screen.answer({ auth: { restore: () => screen.backend.user } })
    await screen.page.evaluate(`dispatchEvent(new Event('online'))`)
    await screen.sees('절전 방지')
  }
  await online()
  expect(screen.calls('auth.restore')).toHaveLength(3)

  // The session could not be renewed, for the same reason.
  screen.answer(offline)
  await screen.tell('auth', 'onExpired')
  await screen.sees('자동으로 다시 시도합니다')
  await online()
})

test('a refusal of another kind shows its own words, and is not tried again soon', async () => {
  const screen = await stage.open({
    handlers: { auth: { restore: refusing('LOCKED', '계정이 잠겼습니다') } },
  })
  await screen.sees('계정이 잠겼습니다')
  expect(await screen.text()).not.toContain('자동으로 다시')
})

test('signing in: a refusal keeps what was typed, a success shows the home with its warning', async () => {
  const screen = await stage.open({
    backend: signedOut(),
    handlers: { auth: { signIn: refusing('WRONG_PASSWORD', '비밀번호가 다릅니다') } },
  })
  await screen.type('이메일', 'mina@example.com')
  await screen.type('비밀번호', 'wrong')
  await screen.page.keyboard.press('Enter')
  await screen.sees('비밀번호가 다릅니다')
  expect(await screen.focused()).toBe('textbox 비밀번호')

  screen.answer({
    auth: { signIn: () => ({ ...signedIn(), credentialWarning: '계정을 저장하지 못했습니다' }) },
  })
  await screen.press('아이디·비밀번호 저장')
  await screen.press('로그인')
  await screen.sees('계정을 저장하지 못했습니다')
  expect(screen.calls('auth.signIn')).toEqual([
    ['mina@example.com', 'wrong', false],
    ['mina@example.com', 'wrong', true],
  ])
})

test('who signs in next finds their own settings, not those of the last seller', async () => {
  const screen = await stage.open({ backend: signedOut(), handlers: { auth: { signIn: signedIn } } })
  await screen.sees('lumaro 계정으로 로그인합니다')
  const { settings } = screen.backend
  await screen.tell('app', 'onSettingsUpdated', { ...settings, autoOrderStores: {} })
  await screen.type('이메일', 'mina@example.com')
  await screen.type('비밀번호', 'hers')
  await screen.press('로그인')
  await screen.holds(`document.querySelector('[aria-label="자동 발주 꺼짐"]') !== null`)
})

test('signing up: a refusal leaves the seller where they typed, a known address leads to signing in', async () => {
  const screen = await stage.open({
    backend: signedOut(),
    handlers: { auth: { signUp: refusing('NETWORK', '서버에 연결하지 못했습니다') } },
  })
  await screen.press('회원가입')
  await screen.type('이메일', 'mina@example.com')
  await screen.type('비밀번호 (8~128자)', 'seven77')
  await screen.type('이름', '미나')
  await screen.type('휴대폰 번호', ' 01012345678 ')
  await screen.press('회원가입')
  // The browser's own form check refuses the short password.
  await screen.holds(`document.activeElement.type === 'password'`)
  expect(screen.calls('auth.signUp')).toEqual([])
  await screen.page.keyboard.type('8')
  await screen.page.keyboard.press('Enter')
  await screen.sees('서버에 연결하지 못했습니다')
  expect(await screen.focused()).toBe('textbox 비밀번호 (8~128자)')
  screen.answer({ auth: { signUp: refusing('EMAIL_TAKEN', '이미 있습니다') } })
  await screen.page.keyboard.press('Enter')
  await screen.sees('이미 가입된 이메일입니다. 웹 계정이면 그대로 로그인하세요')
  const request = ['mina@example.com', 'seven778', '미나', '01012345678', true]
  expect(screen.calls('auth.signUp')).toEqual([request, request])
  expect(await screen.page.evaluate(`document.querySelector('[type=email]').value`)).toBe('mina@example.com')
  expect(await screen.focused()).toBe('textbox 비밀번호')
})

test('the end of the session closes every dialog and takes no answer for it', async () => {
  const backend = someBackend()
  backend.settings.launchAtLoginAsked = false
  const screen = await stage.open({ backend })
  await screen.sees('자동으로 실행할까요?')
  screen.answer({ auth: { restore: () => undefined } })
  await screen.tell('auth', 'onExpired')
  await screen.sees('세션이 만료되었습니다. 다시 로그인해 주세요.')
  await screen.type('비밀번호', 'typed')
  expect(await screen.page.evaluate(`document.querySelector('[type=password]').value`)).toBe('typed')
  expect(await screen.page.evaluate(`document.querySelectorAll('dialog[open]').length`)).toBe(0)
  expect(screen.calls('app.setSettings')).toEqual([])
})

test('after signing out the home takes no answer any more', async () => {
  let letGo = () => {}
  const screen = await stage.open({
    handlers: { auth: { signOut: () => new Promise<void>((resolve) => (letGo = resolve)) } },
  })
  await screen.press('김선달')
  await screen.press('로그아웃')
  await expect.poll(() => screen.calls('auth.signOut')).toHaveLength(1)
  await screen.tell('orders', 'onUpdated', { ...screen.backend.orders, orders: [] })
  expect(await screen.text()).toMatch(/주문관리\s+14/)
  letGo()
  await screen.sees('lumaro 계정으로 로그인합니다')
})

test('a refusal is seen in a low window at 200 %', async () => {
  const screen = await stage.open({
    backend: signedOut(),
    handlers: { auth: { signIn: refusing('WRONG_PASSWORD', '비밀번호가 다릅니다') } },
  })
  await screen.page.setViewport({ width: 480, height: 300 })
  await screen.type('이메일', 'mina@example.com')
  await screen.type('비밀번호', 'wrong')
  await screen.page.keyboard.press('Enter')
  await screen.sees('비밀번호가 다릅니다')
  const bottom = `document.querySelector('[role=alert]').getBoundingClientRect().bottom`
  await screen.holds(`${bottom} <= innerHeight`)
  expect(await screen.focused()).toBe('textbox 비밀번호')
})
