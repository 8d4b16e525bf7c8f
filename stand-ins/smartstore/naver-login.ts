/*
 * Serves the login form of the Naver ID host and sends whoever is logged in on to the callback of
 * the accounts host. A password that passes `admit` leads there directly or by way of the second
 * step; both ways end in `logIn`, which sets the cookies and hands over a code for the account.
 * The `sessions` passed in make these codes and also redeem the one of the second step.
 */
import { type Call, Site, html, redirect, withCookies } from '../server'
import { type Account, CAPTCHA, admit } from './accounts'
import { ACCOUNTS_HOST, NAVER_ID_HOST } from './hosts'
import { page } from '../page'
import { isTwoStepNumber, twoStepPage } from './page'
import type { Sessions, Visitor } from './sessions'

/** Like the real page it has more than one submit button, of which only one is visible. */
const loginPage = (message = '', captcha = false) =>
  page(
    '네이버 : 로그인',
    `<h1>네이버 로그인</h1>
    <form method="post" action="/nidlogin.login">
      <input id="id" name="id" placeholder="아이디 또는 전화번호"><br>
      <input id="pw" name="pw" type="password" placeholder="비밀번호"><br>
      ${captcha ? `<label>보이는 문자 <b>${CAPTCHA}</b> <input name="captcha"></label><br>` : ''}
      <div style="display: none"><button type="submit" id="loginBtn_row">로그인</button></div>
      <button type="submit" id="log.login">로그인</button>
      <p role="alert">${message}</p>
    </form>`,
  )

export function naverLogin(accounts: readonly Account[], sessions: Sessions) {
  const site = new Site<Visitor>(NAVER_ID_HOST, {
    session: sessions.visitor,
    who: ({ session }) => ({ account: session?.naver?.naverId }),
  })
  // Status 303 makes the browser open the callback with GET, also after a posted form.
  const toCallback = (account: Account) =>
    redirect(`https://${ACCOUNTS_HOST}/oauth/callback?code=${sessions.code(account)}`, 303)
  const logIn = (account: Account) => withCookies(toCallback(account), ...sessions.logInNaver(account))
  // Someone who already has a Naver login never sees the form and goes straight back with a new
  // code.
  const show = ({ session }: Call<Visitor>) =>
    session?.naver ? toCallback(session.naver) : html(loginPage())

  site.on('GET /oauth2.0/authorize', show)
  site.on('GET /nidlogin.login', show)

  site.on<{ id?: string; pw?: string; captcha?: string }>(
    'POST /nidlogin.login',
    ({ body: { id = '', pw = '', captcha = '' } }) => {
      const account = accounts.find(({ naverId }) => naverId === id)
      const admission = admit(account, pw, captcha)
      // An unknown ID and a refused password get the same message.
      if (!account || admission === 'refused') {
        return html(loginPage('아이디 또는 비밀번호를 잘못 입력했습니다.'))
      }
      if (admission === 'captcha') return html(loginPage('자동입력 방지 문자를 입력해 주세요.', true))
      // No cookie is set before the second step; its address carries a code that stands for the
      // account.
      return admission === 'two-factor'
        ? redirect(`/two-step?login=${sessions.code(account)}`, 303)
        : logIn(account)
    },
  )

  site.on('GET /two-step', ({ query }) => html(twoStepPage(query.login ?? '')))

  site.on<{ login?: string; number?: string }>('POST /two-step', ({ body: { login = '', number } }) => {
    // Checked before the code is redeemed, so a mistyped number shows the form again with the same
    // code. A code without an account leads back to the start.
    if (!isTwoStepNumber(number)) return html(twoStepPage(login, '인증번호를 다시 확인해 주세요.'))
    const account = sessions.redeem(login)
    return account ? logIn(account) : redirect('/nidlogin.login', 303)
  })
  return site
}
