import { AsyncLocalStorage } from 'node:async_hooks'
import { mkdir, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testGround, until } from '../test-ground'

let ground: Awaited<ReturnType<typeof testGround>>
beforeAll(async () => {
  ground = await testGround({ '/': { body: '<title>here</title>' } })
})
afterAll(() => ground.close())

test('starts although another computer has left its lock, and ends everything when it dies', async () => {
  const profile = join(ground.folder, 'browser')
  await mkdir(profile)
  await symlink('another-computer-17', join(profile, 'SingletonLock'))

  const window = ground.openWindow()
  const hidden = await ground.windows.openHidden('test')
  await Promise.all([window.page.load(ground.site), hidden.load(ground.site)])
  const ends: string[] = []
  window.on('closed', () => ends.push('window'))
  hidden.onDestroyed(() => ends.push('hidden page'))
  ground.browser.onDied(() => ends.push('browser'))
  const waiting = hidden.run('new Promise(() => {})')
  const rejected = expect(waiting).rejects.toMatchObject({ code: 'PAGE_GONE' })

  const root = await ground.browser.root()
  const { processInfo } = await root.send('SystemInfo.getProcessInfo')
  process.kill(processInfo.find(({ type }) => type === 'browser')?.id ?? 0, 'SIGKILL')

  await rejected
  await until(() => ends.length === 3)
  expect(ends.toSorted()).toEqual(['browser', 'hidden page', 'window'])
  expect(window.isDestroyed()).toBe(true)

  const next = ground.openWindow()
  await next.page.load(ground.site)
  expect(await next.page.run('document.title')).toBe('here')
})

test('a hidden page of the driver neither freezes over windows nor over questions', async () => {
  const root = await ground.browser.root()
  const { browserContextId } = await root.send('Target.createBrowserContext')
  const page = await ground.browser.hiddenPage(browserContextId)
  await page.goto(ground.site)
  const answers = await page.evaluate(() => [window.open('/'), confirm('Really?'), document.title])
  expect(answers).toEqual([null, false, 'here'])
})

test('what the browser tells is no part of the work that started it', async () => {
  await ground.browser.close()
  const work = new AsyncLocalStorage<string>()
  const page = await work.run('starts it', () => ground.windows.openHidden('test'))
  const told: unknown[] = []
  page.onNavigation(() => told.push(work.getStore()))
  await page.load(ground.site)
  expect(told.length).toBeGreaterThan(0)
  expect(told.filter(Boolean)).toEqual([])
})
