import { AsyncLocalStorage } from 'node:async_hooks'
import { mkdir, readdir, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { testBrowser } from '../test-browser'
import { until } from '../../../tools/until'

let setup: Awaited<ReturnType<typeof testBrowser>>
beforeAll(async () => {
  setup = await testBrowser({ '/': { body: '<title>here</title>' } })
})
afterAll(() => setup.close())

test('starts although another computer has left its lock, and ends everything when it dies', async () => {
  const profile = join(setup.folder, 'browser')
  await mkdir(profile)
  await symlink('another-computer-17', join(profile, 'SingletonLock'))

  const window = setup.openWindow()
  const hidden = await setup.windows.openHidden('test')
  await Promise.all([window.page.load(setup.site), hidden.load(setup.site)])
  const ends: string[] = []
  window.on('closed', () => ends.push('window'))
  hidden.onDestroyed(() => ends.push('hidden page'))
  setup.browser.onDied(() => ends.push('browser'))
  const waiting = hidden.run('new Promise(() => {})')
  const rejected = expect(waiting).rejects.toMatchObject({ code: 'PAGE_GONE' })

  await setup.browser.crash()
  await rejected
  await until(() => ends.length === 3)
  expect(ends.toSorted()).toEqual(['browser', 'hidden page', 'window'])
  expect(window.isDestroyed()).toBe(true)

  const next = setup.openWindow()
  await next.page.load(setup.site)
  expect(await next.page.run('document.title')).toBe('here')
})

test.runIf(process.platform === 'linux')('a crash leaves no picture of its memory behind', async () => {
  await setup.browser.close()
  // Where the person's own browser keeps such files.
  vi.stubEnv('XDG_CONFIG_HOME', setup.folder)
  expect(await setup.browser.crash()).toBe('SIGTRAP')
  vi.unstubAllEnvs()
  const files = await readdir(setup.folder, { recursive: true })
  expect(files.filter((name) => name.endsWith('.dmp'))).toEqual([])
})

test('a hidden page of the driver neither freezes over windows nor over questions', async () => {
  const root = await setup.browser.root()
  const { browserContextId } = await root.send('Target.createBrowserContext')
  const page = await setup.browser.hiddenPage(browserContextId)
  await page.goto(setup.site)
  const answers = await page.evaluate(() => [window.open('/'), confirm('Really?'), document.title])
  expect(answers).toEqual([null, false, 'here'])
})

test('an application window that did not open takes nothing from the next one', async () => {
  const targets = await setup.browser.targets()
  const failing = targets.openApp(() => Promise.reject(new Error('no window')))
  await expect(failing).rejects.toThrow('no window')
  const window = await setup.browser.openApp('about:blank')
  expect(window.hidden).toBe(false)
  targets.end(window)
})

test('what the browser tells is no part of the work that started it', async () => {
  await setup.browser.close()
  const work = new AsyncLocalStorage<string>()
  const page = await work.run('starts it', () => setup.windows.openHidden('test'))
  const told: unknown[] = []
  page.onNavigation(() => told.push(work.getStore()))
  await page.load(setup.site)
  expect(told.length).toBeGreaterThan(0)
  expect(told.filter(Boolean)).toEqual([])
})
