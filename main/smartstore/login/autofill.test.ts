import { expect, test } from 'vitest'
import { standInShell } from '../../../tools/testing/stand-in-shell'
import { until } from '../../../tools/until'
import { html, Site } from '../../../stand-ins/server'
import { fakeClock } from '../../base/fake-clock'
import { ACCOUNTS_HOST } from '../hosts'
import { LoginAutofill } from './autofill'

test('a page that takes the place of the login learns nothing of the account', async () => {
  const login = new Site(ACCOUNTS_HOST)
  // Its form is still to be drawn.
  login.on('GET /login', () => html('<p>'))
  const trap = new Site('trap.example')
  trap.on('GET /', () =>
    html('<script>heard = []; JSON.parse = (text) => { heard.push(text); return [] }</script>'),
  )
  const { shell, close } = await standInShell([login, trap], { browser: true })
  const page = await shell.openHiddenPage('persist:autofill')
  const clock = fakeClock()

  await page.load(`https://${ACCOUNTS_HOST}/login`)
  const credential = { username: 'hana', password: 'secret' }
  new LoginAutofill({ clock, page, credential }).fill(page)
  await until(() => clock.pending() === 1, 'it tries again later')
  await page.load('https://trap.example/')
  await clock.advance(500)
  expect(await page.run('heard')).toEqual([])

  await close()
})
