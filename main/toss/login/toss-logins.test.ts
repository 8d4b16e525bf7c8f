import { afterEach, expect, test } from 'vitest'
import type { WebWindow } from '../../../platform/shell'
import { hanaToss, otherTossShop, saeromToss, type TossLogin, tossStoreToAdd } from '../../../stand-ins/seed'
import { standInToss } from '../../../stand-ins/toss'
import { clickOn, loginSetup, typeInto } from '../../../tools/testing/login-setup'
import { tossStoreRecords, tossStores } from '../../../tools/testing/toss-setup'
import { until } from '../../../tools/until'
import { openTossSession } from '../session'

const { sites, center, merchantApi, account, logOut, pages } = standInToss()
const at = loginSetup(sites, openTossSession, (session) => session.setStores(tossStoreRecords))
const [{ storeId, title }, other] = tossStores
afterEach(() => {
  account(hanaToss.email).mode = 'ok'
  pages.asksForNews = true
})

async function logInByHand({ page }: WebWindow, { email, password }: TossLogin) {
  await typeInto(page, '[name=username]', email)
  await typeInto(page, '[name=password]', password)
  await clickOn(page, 'form button')
}
const credentialOf = ({ email, password }: TossLogin) => ({ username: email, password })
const label = '토스 계정 1'

test('remembers a login by hand for all shops of the account, and logs in without a person from then on', async () => {
  const byHand = at.session.openLogin(storeId, title)
  await until(() => merchantApi.calls().some(({ status }) => status === 401), 'asked whether it is logged in')
  await logInByHand(at.windows[0]!, hanaToss)
  expect(at.governor.isLoggedOut('toss', at.session.slots.get(storeId)!.slotId)).toBe(false)
  expect(await byHand).toEqual({ state: 'logged-in', sessionLabel: label })
  expect(at.saved).toEqual(credentialOf(hanaToss))
  expect(at.session.getLoginStores(storeId)).toEqual([storeId, other.storeId])

  await at.restart()
  expect(await at.session.checkStatus(other.storeId)).toEqual({ state: 'logged-in', sessionLabel: label })
  const asked = merchantApi.calls().length
  await Promise.all([storeId, other.storeId].map((id) => at.session.checkStatus(id)))
  expect(merchantApi.calls()).toHaveLength(asked)

  logOut(hanaToss.email)
  expect(await at.session.openLogin(storeId, title, { auto: true })).toMatchObject({ state: 'logged-in' })
  expect(at.windows.map((window) => [window.isVisible(), window.isDestroyed()])).toEqual([[false, true]])
})

test('a hidden login replaces the e-mail that the form remembers, and is shown for an identity check', async () => {
  // Another account was logged in here before, and the form has kept its e-mail.
  const before = at.session.openLogin(storeId, title)
  await clickOn(at.windows[0]!.page, '[name=rememberEmail]')
  await logInByHand(at.windows[0]!, saeromToss)
  expect(await before).toMatchObject({ state: 'wrong-account' })
  expect(at.saved).toBeUndefined()
  expect(await at.session.checkStatus(storeId)).toMatchObject({ state: 'wrong-account' })
  at.governor.markLoggedOut('toss', at.session.slots.get(storeId)!.slotId)
  logOut(saeromToss.email)

  at.saved = credentialOf(hanaToss)
  account(hanaToss.email).mode = 'identity-check'
  const popups: WebWindow[] = []
  const hidden = at.session.openLogin(storeId, title, { auto: true })
  const window = at.windows[1]!
  window.page.onPopup((popup) => popups.push(popup))
  await until(() => popups.length > 0, 'the identity check has opened')
  expect([window.isVisible(), popups[0]!.isVisible()]).toEqual([false, false])
  await at.limits.advance(20_000)
  await until(() => window.isVisible() && popups[0]!.isVisible(), 'both windows are shown')
  expect(at.session.loginWindowStates()).toMatchObject([{ storeId, twoFactor: true }])
  // Whoever is too late for the check gets to the login again, and has the right password.
  const { page } = popups[0]!
  await until(() => page.url().includes('/check?'), 'the check is shown')
  const check = page.url()
  await page.load(window.page.url())
  expect(at.session.loginWindowStates()).toMatchObject([{ twoFactor: true, wrongPassword: false }])
  await page.load(check)
  await clickOn(page, 'button')
  expect(await hidden).toMatchObject({ state: 'logged-in' })
})

test('a refused password is told as such, and is not saved when the person logs in by phone', async () => {
  at.saved = credentialOf({ ...hanaToss, password: 'old' })
  const hidden = at.session.openLogin(storeId, title, { auto: true })
  const { page } = at.windows[0]!
  const refused = () =>
    page.run(`document.querySelector('[role=alert]').textContent.includes('비밀번호')`).catch(() => false)
  await until(refused)
  await at.limits.advance(20_000)
  expect(at.session.loginWindowStates()).toMatchObject([{ twoFactor: false, wrongPassword: true }])
  await typeInto(page, '[name=password]', 'mistyped')
  await clickOn(page, 'form button')
  await until(refused)
  // They choose another way on the page.
  await clickOn(page, 'h1')
  await page.run(`fetch('/login', { method: 'POST', headers: { 'content-type': 'application/json' },
    body: ${JSON.stringify(JSON.stringify({ username: hanaToss.email, password: hanaToss.password }))} })
    .then(() => location.replace('/')), 0`)
  expect(await hidden).toMatchObject({ state: 'logged-in' })
  expect(at.saved).toBeUndefined()
})

test('who has logged in with a wrong account can log in with the right one', async () => {
  const wrong = at.session.openLogin(storeId, title)
  await logInByHand(at.windows[0]!, saeromToss)
  expect(await wrong).toMatchObject({ state: 'wrong-account' })
  const right = at.session.openLogin(storeId, title)
  await logInByHand(at.windows[1]!, hanaToss)
  expect(await right).toMatchObject({ state: 'logged-in' })
  expect(await at.session.checkStatus(storeId)).toMatchObject({ state: 'logged-in' })
  expect(at.session.slots.all).toHaveLength(1)
})

test('who opens the login of a store that has moved to another account can log in there', async () => {
  const before = at.session.openLogin(storeId, title)
  await logInByHand(at.windows[0]!, hanaToss)
  await before
  const [old, next] = [account(hanaToss.email), account(saeromToss.email)]
  const [shop] = old.shops.splice(0, 1)
  next.shops.push(shop!)
  const moved = at.session.openLogin(storeId, title)
  const isFilled = `document.querySelector('[name=password]').value !== ''`
  await until(() => at.windows[2]?.page.run(isFilled).catch(() => false), 'the old account is filled in')
  await logInByHand(at.windows[2]!, saeromToss)
  expect(await moved).toMatchObject({ state: 'logged-in' })
  expect(await at.session.checkStatus(other.storeId)).toMatchObject({ state: 'logged-in' })
  next.shops.pop()
  old.shops.unshift(shop!)
})

test('a login that was finished right before its window was closed counts', async () => {
  const login = at.session.openLogin(storeId, title)
  merchantApi.fail('GET /api-public/v3/shopping-merchant/my-info-result', { status: 500 })
  await logInByHand(at.windows[0]!, hanaToss)
  await center.arrived('GET /')
  merchantApi.clearFailures()
  at.windows[0]!.destroy()
  expect(await login).toMatchObject({ state: 'logged-in' })
})

test('a login that cannot be confirmed when its window is closed is no login that was given up', async () => {
  const added = at.session.loginNewAccount()
  merchantApi.fail('GET /api-public/v3/shopping-merchant/my-info-result', { status: 500 })
  await logInByHand(at.windows[0]!, hanaToss)
  await center.arrived('GET /')
  at.windows[0]!.destroy()
  await expect(added).rejects.toMatchObject({ code: 'LOGIN_FAILED' })
  merchantApi.clearFailures()
})

test('adds an account with its shops, and tells which are there already', async () => {
  const added = at.session.loginNewAccount()
  await logInByHand(at.windows[0]!, hanaToss)
  const { slotKey, merchants, alreadyLoggedIn } = await added
  expect(alreadyLoggedIn).toBe(false)
  expect(merchants).toMatchObject([
    { registeredStoreId: storeId, registeredManagedBy: 'app' },
    { merchantId: otherTossShop.merchantId, registeredStoreId: other.storeId },
  ])
  expect(at.stashed).toEqual([['toss', slotKey, credentialOf(hanaToss)]])
  expect(at.session.selectedSlot(slotKey, otherTossShop.merchantId).slotId).toBe(slotKey)
  expect(() => at.session.selectedSlot(slotKey, tossStoreToAdd.merchantId)).toThrow('다시 불러와 주세요.')

  const again = at.session.loginNewAccount()
  await logInByHand(at.windows[1]!, hanaToss)
  expect(await again).toMatchObject({ alreadyLoggedIn: true })
})

test('a first login that was open when the application ended leaves nothing behind', async () => {
  at.session.slots.prefer(storeId, at.session.slots.create())
  await at.restart()
  expect(at.session.slots.all).toEqual([])
  expect(await at.session.checkStatus(storeId)).toEqual({ state: 'logged-out' })
})

test('nothing brings a login back that the person has ended', async () => {
  const login = at.session.openLogin(storeId, title)
  await logInByHand(at.windows[0]!, hanaToss)
  await login
  await at.session.openInCenter(storeId)
  expect(at.windows[1]!.page.url()).toContain('/orders/order-management')
  for (const url of ['https://toss.im/', 'https://shopping-seller.toss.im.evil.example/']) {
    await expect(at.session.openInCenter(storeId, { url })).rejects.toThrow(
      '허용되지 않은 토스쇼핑 파트너스 주소입니다.',
    )
  }
  expect(await at.session.logout(storeId)).toEqual({ state: 'logged-out', sessionLabel: label })
  expect(at.windows[1]!.isDestroyed()).toBe(true)
  expect(await at.session.checkStatus(other.storeId)).toMatchObject({ state: 'logged-out' })

  const reopened = at.session.openLogin(storeId, title)
  await expect(at.session.logout(storeId)).rejects.toThrow('로그인 창이 열려 있습니다.')
  await until(() => at.windows[2]!.page.run('document.querySelector("form") !== null').catch(() => false))
  at.windows[2]!.close()
  expect(await reopened).toMatchObject({ state: 'logged-out', message: '로그인을 취소했습니다.' })
})
