import { ACCOUNTS_HOST } from '../../stand-ins/smartstore/hosts'
import { LOGIN_HOST, OFFICE } from '../../stand-ins/st11/hosts'
import { CENTER_HOST as TOSS_HOST } from '../../stand-ins/toss/hosts'
import type { TypedAccount } from '../simulated/login-form'
import type { SimulatedPage } from '../simulated/page'
import { loginsOf } from './events/logins'
import type { World } from './world'

const post = (type: string, body: string) =>
  `{ method: 'POST', headers: { 'content-type': '${type}' }, body: ${body} }`
const asJson = (fields: string) => post('application/json', `JSON.stringify(${fields})`)

/** What the script of each login page does with what was typed. It has the address to which it leads, or nothing. */
const scripts: Readonly<Record<string, string>> = {
  [ACCOUNTS_HOST]: `fetch('/api/login' + location.search, ${asJson('{ loginId: username, password }')})
    .then((answer) => answer.json()).then(({ next }) => next)`,
  [TOSS_HOST]: `fetch('/login', ${asJson('{ username, password }')})
    .then((answer) => answer.json()).then(({ done }) => done && '/')`,
  // A browser would show the answer. Whoever is not logged in is led back from there.
  [LOGIN_HOST]: `fetch(location.href, ${post('application/x-www-form-urlencoded', 'new URLSearchParams({ loginName: username, passWord: password }).toString()')})
    .catch(() => {}).then(() => '${OFFICE}/view/main')`,
}

/** Sends the form of a marketplace's login page, and goes where that leads. */
export async function sendLogin(world: World, page: SimulatedPage, typed: TypedAccount) {
  const url = new URL(page.url())
  const script = scripts[url.hostname]
  if (script === undefined) throw new Error(`Nobody logs in at ${url.href}`)
  world.sentLogins.push(typed)
  const earlier = loginsOf(world).find(
    ({ account }) => account.username === typed.username && account.password === typed.password,
  )
  if (world.hasOneLoginEach) earlier?.end()
  const next = await page.run<string | undefined | false>(
    `(({ username, password }) => ${script})(${JSON.stringify(typed)})`,
  )
  if (next) await page.load(new URL(next, url).href)
}
