import { expect, test } from 'vitest'
import { pageScript } from '../../main/base/page-script'
import { standInSt11 } from '../../stand-ins/st11'
import { standInShell } from '../../tools/testing/stand-in-shell'
import { LOGIN_HOST, LOGIN_PATH } from '../../stand-ins/st11/hosts'
import { until } from '../../tools/until'
import text from './account-login?text'

const script = pageScript<typeof import('./account-login')>(text)
const form = {
  host: LOGIN_HOST,
  path: LOGIN_PATH,
  username: '#loginName',
  password: '#passWord',
  submit: 'button',
}
const saved = { username: 'hana', password: `"'</script>\\` }

test('fills in a saved account, and leaves what a person has typed', async () => {
  const { shell, close } = await standInShell(standInSt11().sites, { browser: true })
  const page = await shell.openHiddenPage('persist:form')
  const fill = (hidden: boolean, credential?: typeof saved) =>
    page.run(script.call('fillAccount', form, hidden, credential))
  const fields = (set = '') => page.run(`${set}; [loginName.value, passWord.value]`)
  await page.load(`https://${form.host}${form.path}`)
  await until(() => fill(true), 'the form')
  expect(await fields()).toEqual(['', ''])
  expect(await page.run(script.call('submitAccount', form))).toBe(false)

  const filled = [saved.username, saved.password]
  const cases = [
    { before: ['', ''], shown: filled, hidden: filled },
    { before: ['remembered', ''], shown: filled, hidden: filled },
    { before: ['', 'typed'], shown: ['', 'typed'], hidden: filled },
    {
      before: ['hana', 'by the browser'],
      shown: ['hana', 'by the browser'],
      hidden: ['hana', 'by the browser'],
    },
  ]
  for (const { before, shown, hidden } of cases) {
    const begin = `[loginName.value, passWord.value] = ${JSON.stringify(before)}`
    await fields(`delete globalThis.__kovelaAutofilled; ${begin}`)
    await fill(false, saved)
    expect(await fields(), `shown, with ${before.join()}`).toEqual(shown)
    await fields(begin)
    // Once in each document, so that an emptied field stays empty.
    await fill(false, saved)
    expect(await fields()).toEqual(before)
    await fill(true, saved)
    expect(await fields(), `hidden, with ${before.join()}`).toEqual(hidden)
  }
  expect(await page.run(script.call('fillAccount', { ...form, host: 'elsewhere' }, true, saved))).toBe(false)

  await close()
})
