import { randomUUID } from 'node:crypto'
import {
  Site,
  type SiteOptions,
  cookie,
  html,
  json,
  redirect,
  typedValuesScript,
  withCookies,
} from '../server'

const HOST = 'shop.example'
const LOGIN_HOST = `login.${HOST}`
const WEEK = 7 * 86_400

const page = (title: string, body: string) =>
  `<!doctype html><html lang="ko"><meta charset="utf-8"><title>${title}</title>${body}</html>`

const loginPage = page(
  '로그인',
  `<form method="post" action="/login">
    <label>아이디 <input name="name"></label>
    <label>비밀번호 <input name="password" type="password"></label>
    <button disabled>로그인</button>
  </form>
  <script>${typedValuesScript}
    const form = document.forms[0]
    typedValues(form.querySelectorAll('input'), ({ name, password }) => {
      form.querySelector('button').disabled = !(name && password)
    })
  </script>`,
)

/** A minimal site for tests of the browser: a login whose cookie is valid on all hosts, one page, one API call. */
export function trialShop(
  accounts: ReadonlyMap<string, string> = new Map([
    ['mina', 'apple'],
    ['jun', 'pear'],
  ]),
) {
  const loggedIn = new Map<string, string>()
  const options: SiteOptions<string> = {
    session: ({ cookies }) => loggedIn.get(cookies.seller ?? ''),
    who: ({ session }) => ({ account: session }),
  }

  const login = new Site(LOGIN_HOST, options)
  login.on('GET /login', () => html(loginPage))
  login.on<{ name?: string; password?: string }>('POST /login', ({ body: { name = '', password } }) => {
    if (password === undefined || accounts.get(name) !== password) return html(loginPage, 401)
    const id = randomUUID()
    loggedIn.set(id, name)
    return withCookies(
      redirect(`https://${HOST}/`, 303),
      cookie('seller', id, { domain: HOST, maxAgeSeconds: WEEK }),
    )
  })

  const shop = new Site(HOST, options)
  shop.on('GET /', ({ session }) =>
    session === undefined
      ? redirect(`https://${LOGIN_HOST}/login`)
      : html(page(`${session}의 가게`, `<h1>${session}</h1>`)),
  )
  shop.on('GET /api/me', ({ session }) =>
    session === undefined ? json({ code: 'LOGGED_OUT' }, 401) : json({ name: session }),
  )
  shop.event('log-out-everyone', {
    title: 'The shop forgets all logins',
    run: () => loggedIn.clear(),
  })

  return {
    sites: [login, shop],
    login,
    shop,
    loginUrl: `https://${LOGIN_HOST}/login`,
    homeUrl: `https://${HOST}/`,
    accountUrl: `https://${HOST}/api/me`,
  }
}
