/*
 * Puts four uses of browser contexts through one real test browser and checks that each context
 * has no targets left when it is disposed. Each case wraps `send` of the root session, runs its
 * use, and counts the context's targets at the moment `Target.disposeBrowserContext` is sent. The
 * browser and the shell from `beforeAll` are shared by the cases.
 */
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { until } from '../../../tools/until'
import { ServicePage } from '../../desktop/service-page'
import { holdTemporary } from '../sessions/temporary-session'
import { testBrowser } from '../test-browser'
import { type TestShell, testShell } from '../test-shell'

let setup: Awaited<ReturnType<typeof testBrowser>>
let shell: TestShell
beforeAll(async () => {
  setup = await testBrowser({ '/': { body: 'here' } })
  shell = testShell({ dataFolder: join(setup.folder, 'data'), browser: setup.browser, idleMs: 0 })
})
afterAll(() => setup.close())

// A minute after a context has ended under a living page, the browser dies.
test.each<[string, () => Promise<unknown>]>([
  [
    'the unused page for notices',
    async () => {
      const page = new ServicePage({ browser: setup.browser, dataFolder: setup.folder })
      await page.hold()
      page.close()
    },
  ],
  [
    'a session that is cleared',
    async () => {
      const page = await shell.openHiddenPage('persist:cleared')
      await page.load(setup.site)
      await shell.session('persist:cleared').clear()
    },
  ],
  [
    'a session that rests',
    async () => {
      // Its blank page stays a while for the next request.
      await shell.session('persist:resting').fetch(setup.site)
    },
  ],
  [
    'a window without a session',
    async () => {
      const held = await holdTemporary(setup.browser)
      await setup.browser.hiddenPage(held.contextId)
      held.release()
    },
  ],
])('%s: its pages close before its context ends', async (_, use) => {
  const root = await setup.browser.root()
  // Taken before the spy replaces it: calling `root.send` inside the mock would call the mock
  // again without end.
  const send = root.send.bind(root)
  const left: number[] = []
  const sent = vi.spyOn(root, 'send').mockImplementation(async (...[method, options]) => {
    if (method === 'Target.disposeBrowserContext') {
      // Counted before the real command goes out, because disposal would itself change the result.
      const { targetInfos } = await send('Target.getTargets')
      const ending = Object(options).browserContextId
      left.push(targetInfos.filter(({ browserContextId }) => browserContextId === ending).length)
    }
    return send(method, options)
  })
  await use()
  // A use may return before its context has ended, so this waits for the first disposal.
  await until(() => left.length > 0)
  sent.mockRestore()
  // Also fails on a second disposal, which would give two entries.
  expect(left).toEqual([0])
})
