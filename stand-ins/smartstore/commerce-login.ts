import { Site, html, json, redirect, typedValuesScript, withCookies } from '../server'
import { type Account, CAPTCHA, admit } from './accounts'
import { ACCOUNTS_HOST, CENTER, LOGIN_CALLBACK, NAVER_ID_HOST } from './hosts'
import { page } from '../page'
import { isTwoStepNumber, twoStepPage } from './page'
import type { Sessions, Visitor } from './sessions'

const NAVER_POPUP = `https://${NAVER_ID_HOST}/oauth2.0/authorize?response_type=code&client_id=commerce&redirect_uri=${encodeURIComponent(`https://${ACCOUNTS_HOST}/oauth/callback`)}`

/** The form appears a moment after the page has loaded, because the real one is drawn by a script. */
const loginPage = page(
  '네이버 커머스 ID 로그인',
  `<h1>스마트스토어센터 로그인</h1>
  <template>
    <input type="text" name="loginId" placeholder="아이디 또는 이메일 주소"><br>
    <input type="password" name="password" placeholder="비밀번호"><br>
    <label hidden>보이는 문자 <b>${CAPTCHA}</b> <input type="text" name="captcha"></label>
    <button type="button" disabled>로그인</button>
    <p role="alert"></p>
    <button type="button">
      네이버 아이디로
      <span>로그인</span>
    </button>
  </template>
  <main></main>
  <script>${typedValuesScript}
    function draw() {
      const main = document.querySelector('main')
      main.append(document.querySelector('template').content)
      const [logIn, naver] = main.querySelectorAll('button')
      const typed = typedValues(main.querySelectorAll('input'), ({ loginId, password }) => {
        logIn.disabled = !(loginId && password)
      })
      logIn.onclick = async () => {
        const answer = await fetch('/api/login' + location.search, {
          method: 'POST',
          headers: { 'content-type': 'application/json' },
          body: JSON.stringify(typed),
        })
        const { next, message, captcha } = await answer.json()
        if (next) location.href = next
        main.querySelector('[role=alert]').textContent = message ?? ''
        main.querySelector('label').hidden = !captcha
      }
      naver.onclick = () => window.open(${JSON.stringify(NAVER_POPUP)}, 'naver', 'width=500,height=700')
    }
    setTimeout(draw, 100)
  </script>`,
)

const callbackPage = page(
  '로그인 중',
  `<script>
    if (window.opener) window.opener.location = ${JSON.stringify(LOGIN_CALLBACK)}
    window.close()
  </script>`,
)

const goal = (url: string | undefined) => (url?.startsWith(`${CENTER}/`) ? url : LOGIN_CALLBACK)

export function commerceLogin(accounts: readonly Account[], sessions: Sessions) {
  const site = new Site<Visitor>(ACCOUNTS_HOST, {
    session: sessions.visitor,
    who: ({ session }) => ({ account: session?.account?.naverId }),
  })

  site.on('GET /login', ({ session, query }) =>
    session?.account ? redirect(goal(query.url)) : html(loginPage),
  )

  site.on<{ loginId?: string; password?: string; captcha?: string }>(
    'POST /api/login',
    ({ body: { loginId = '', password = '', captcha = '' }, query }) => {
      const account = accounts.find(({ commerceId }) => commerceId === loginId)
      const admission = admit(account, password, captcha)
      if (!account || admission === 'refused') {
        return json({ message: '아이디 또는 비밀번호를 다시 확인해 주세요.' }, 401)
      }
      if (admission === 'captcha') {
        return json({ message: '자동입력 방지 문자를 입력해 주세요.', captcha: true }, 401)
      }
      if (admission === 'two-factor') return json({ next: `/two-step?login=${sessions.code(account)}` })
      return withCookies(json({ next: goal(query.url) }), sessions.logInAccount(account))
    },
  )

  site.on('GET /two-step', ({ query }) => html(twoStepPage(query.login ?? '')))

  site.on<{ login?: string; number?: string }>('POST /two-step', ({ body: { login = '', number } }) => {
    if (!isTwoStepNumber(number)) return html(twoStepPage(login, '인증번호를 다시 확인해 주세요.'))
    const account = sessions.redeem(login)
    if (!account) return redirect('/login', 303)
    return withCookies(redirect(LOGIN_CALLBACK, 303), sessions.logInAccount(account))
  })

  site.on('GET /oauth/callback', ({ query }) => {
    const account = sessions.redeem(query.code)
    return account
      ? withCookies(html(callbackPage), sessions.logInAccount(account))
      : html(page('로그인', '<p>로그인 시간이 지났습니다. 처음부터 다시 해 주세요.</p>'), 400)
  })
  return site
}
