import { randomUUID } from 'node:crypto'
import { page } from '../page'
import { Site, html, json, redirect, typedValuesScript, withCookies } from '../server'
import type { Account } from './accounts'
import { API, IDENTITY_HOST } from './hosts'
import type { Sessions } from './sessions'

/** With its cookie the form already holds the e-mail of the last login. */
const REMEMBERED = 'remembered-email'

/** The form is drawn by a script a moment after the page has loaded, and sends what it has heard of by events. */
const loginPage = page(
  '토스쇼핑 파트너스 로그인',
  `<h1>토스쇼핑 파트너스 로그인</h1>
  <template>
    <form>
      <input name="username" placeholder="이메일"><br>
      <input name="password" type="password" placeholder="비밀번호"><br>
      <label><input name="rememberEmail" type="checkbox"> 이메일 기억하기</label><br>
      <button type="submit" disabled>로그인</button>
      <p role="alert"></p>
    </form>
  </template>
  <main></main>
  <script>${typedValuesScript}
    const goal = () => location.replace(new URLSearchParams(location.search).get('redirectTo') ?? '/')

    function draw() {
      const main = document.querySelector('main')
      main.append(document.querySelector('template').content)
      const [username, password, remember] = main.querySelectorAll('input')
      const alert = main.querySelector('[role=alert]')
      const button = main.querySelector('button')
      const typed = typedValues([username, password], ({ username, password }) => {
        button.disabled = !(username && password)
      })
      const known = new RegExp('${REMEMBERED}=([^;]*)').exec(document.cookie)
      if (known) typed.username = username.value = decodeURIComponent(known[1])

      main.querySelector('form').onsubmit = async (event) => {
        event.preventDefault()
        if (remember.checked) {
          document.cookie = '${REMEMBERED}=' + encodeURIComponent(typed.username) + '; path=/; max-age=9999999'
        }
        const { done, identity } = await send('/login', typed)
        if (done) return goal()
        if (!identity) {
          alert.textContent = '이메일 또는 비밀번호를 확인해 주세요.'
          password.value = typed.password = ''
          button.disabled = true
          return
        }
        alert.textContent = '본인확인을 진행해 주세요.'
        const popup = window.open('about:blank', 'identity', 'width=500,height=700')
        popup.location = 'https://${IDENTITY_HOST}/check?id=' + identity
        const ask = async () => ((await send('/login/identity', { identity })).done ? goal() : setTimeout(ask, 200))
        ask()
      }
    }

    const send = async (path, body) => {
      const headers = { 'content-type': 'application/json' }
      const answer = await fetch(path, { method: 'POST', headers, body: JSON.stringify(body) })
      return answer.json()
    }
    setTimeout(draw, 100)
  </script>`,
)

/** Like the real page it asks for news all the time, and goes to the login when it hears that there is none. */
const centerPage = ({ asksForNews, askBeforeLeaving }: { asksForNews: boolean; askBeforeLeaving: boolean }) =>
  page(
    '토스쇼핑 파트너스',
    `<h1>토스쇼핑 파트너스</h1><p id="place"></p>
    <script>
      document.querySelector('#place').textContent = location.pathname + location.search
      const headers = { 'x-toss-frontend-service': 'shopping-seller' }
      const ask = async () => {
        const answer = await fetch('${API}/v1/shopping-center/news', { credentials: 'include', headers }).catch(() => {})
        if (answer?.status === 401) location.replace('/login?redirectTo=%2F')
      }
      ${asksForNews ? 'setInterval(ask, 2000)' : ''}
      ${askBeforeLeaving ? `addEventListener('beforeunload', (event) => event.preventDefault())` : ''}
    </script>`,
  )

/** The seller center's pages and its login. */
export function centerPages(center: Site<Account>, accounts: readonly Account[], sessions: Sessions) {
  const pages = {
    askBeforeLeaving: false,
    /** A page asks for news all the time, as the real one does. */
    asksForNews: true,
    /** How a page sends a visitor without a login to the login: with its answer, or by a script after it has loaded. */
    loggedOutBy: 'answer' as 'answer' | 'script',
  }
  /** Logins that wait for the identity check, and whether it is done. */
  const checks = new Map<string, { account: Account; done: boolean }>()

  center.on('GET /login', ({ session }) =>
    html(session ? page('로그인', `<script>location.replace('/')</script>`) : loginPage),
  )

  center.on<{ username?: string; password?: string }>('POST /login', ({ body: { username, password } }) => {
    const account = accounts.find(({ email }) => email === username)
    if (account === undefined || account.password !== password || account.mode === 'wrong-password') {
      return json({ done: false }, 401)
    }
    if (account.mode === 'ok') return withCookies(json({ done: true }), sessions.logIn(account))
    const identity = randomUUID()
    checks.set(identity, { account, done: false })
    return json({ done: false, identity })
  })

  center.on<{ identity?: string }>('POST /login/identity', ({ body: { identity = '' } }) => {
    const check = checks.get(identity)
    return check?.done
      ? withCookies(json({ done: true }), sessions.logIn(check.account))
      : json({ done: false })
  })

  center.on('GET /*', ({ session }) => {
    if (session) return html(centerPage(pages))
    const login = '/login?redirectTo=%2F'
    if (pages.loggedOutBy === 'answer') return redirect(login)
    const leave = `addEventListener('load', () => setTimeout(() => location.replace('${login}'), 50))`
    return html(page('토스쇼핑 파트너스', `<script>${leave}</script>`))
  })

  const identity = new Site(IDENTITY_HOST)
  identity.on('GET /check', ({ query }) =>
    html(
      page(
        '본인확인',
        `<h1>본인확인</h1><form method="post" action="/check"><input type="hidden" name="id" value="${checks.has(query.id ?? '') ? query.id : ''}">
        <button>인증 완료</button></form>`,
      ),
    ),
  )
  identity.on<{ id?: string }>('POST /check', ({ body: { id = '' } }) => {
    const check = checks.get(id)
    if (check) check.done = true
    return html(page('본인확인', '<script>window.close()</script>'))
  })
  return { pages, identity }
}
