import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { blankPage } from '../../desktop/service-page'
import type { Bounds } from '../../shell'
import { ChromiumAppWindow } from './app-window'
import { testBrowser } from '../test-browser'
import { until } from '../../../tools/until'

const page = `<!doctype html><meta charset="utf-8"><title>앱</title>
<a id="outside" href="https://example.com/help">help</a>
<a id="plain" href="http://example.com/">plain</a>
<a id="file" href="other.html">file</a>
<a id="part" href="#below">below</a>
<input id="email">
<script>
  globalThis.heard = []
  shell.listen('news', (payload) => heard.push(payload))
  const forged = JSON.stringify({ id: 1, channel: 'ask', args: ['forged'] })
  for (const name of Object.getOwnPropertyNames(globalThis)) if (/^door/.test(name)) globalThis[name](forged)
</script>`

/** What the page gets of the transport is what the bridge exposes. */
const bridge = `({
  expose: (transport) => {
    globalThis.shell = { ask: (...args) => transport.call('ask', args), listen: transport.listen }
  },
})`

let setup: Awaited<ReturnType<typeof testBrowser>>
let window: ChromiumAppWindow
const asked: unknown[][] = []
const opened: string[] = []

const openAt = (place: Partial<Bounds>) =>
  new ChromiumAppWindow(
    {
      file: join(setup.folder, '앱 #1.html'),
      bridge,
      title: 'test',
      bounds: { width: 900, height: 600, ...place },
      show: true,
      async onCall(_, args) {
        asked.push(args)
        const [wish] = args
        if (wish === 'fail') throw new Error('not today')
        return wish === 'loop' ? globalThis : args
      },
    },
    {
      browser: setup.browser,
      blankPage: () => blankPage(setup.folder),
      isLeaving: setup.windows.isLeaving,
      openOutside: (url) => opened.push(url),
    },
  )

beforeAll(async () => {
  setup = await testBrowser()
  await writeFile(join(setup.folder, '앱 #1.html'), page)
  window = openAt({})
  await window.loaded
})
afterAll(() => setup.close())

test('answers requests and tells events in order', async () => {
  for (const payload of [1, '둘', { three: 3 }, undefined]) window.emit('news', payload)
  expect(await window.page.run("shell.ask('한', { a: [null] })")).toEqual(['한', { a: [null] }])
  expect(await window.page.run('heard.map((one) => one ?? null)')).toEqual([1, '둘', { three: 3 }, null])
})

test('large events arrive whole and in their turn, and leave nothing behind', async () => {
  const { session } = await window.page.ready
  await window.page.run('void heard.splice(0)')
  const text = `'"\\\u2028\n\${1}\`한` + 'x'.repeat(2_000_000)
  for (let turn = 0; turn < 5; turn++) {
    window.emit('news', { turn, text })
    window.emit('news', turn)
    await until(async () => (await window.page.run('heard.length')) === 2)
    const [large, small] = await window.page.run<[{ turn: number; text: string }, number]>('heard.splice(0)')
    expect([large.turn, large.text === text, small]).toEqual([turn, true, turn])
  }
  await session.send('HeapProfiler.collectGarbage')
  const { usedSize } = await session.send('Runtime.getHeapUsage')
  expect(usedSize).toBeLessThan(3_000_000)
})

test.each([
  ["shell.ask('fail')", 'not today'],
  ["shell.ask('loop')", 'The answer is no plain data.'],
  ['shell.ask(10n)', /BigInt/],
  ["shell.ask('x'.repeat(31_000_000))", 'The request is too large.'],
])('a bad request fails alone: %s', async (script, message) => {
  await expect(window.page.run(script)).rejects.toThrow(message)
  expect(await window.page.run("shell.ask('well')")).toEqual(['well'])
})

test('only the page itself is heard', async () => {
  // The page tried at its start.
  expect(asked).not.toContainEqual(['forged'])
  const before = asked.length
  // Every other script world of the window has the way out, and is not heard.
  const { session, worlds } = await window.page.ready
  const { result } = await session.send('Runtime.evaluate', {
    contextId: await worlds.enter('foreign'),
    expression: `(() => {
      const doors = Reflect.ownKeys(globalThis).filter((name) => /^door/.test(String(name)))
      for (const door of doors) globalThis[door](JSON.stringify({ id: 1, channel: 'ask', args: ['foreign'] }))
      return doors.length
    })()`,
  })
  expect(result.value).toBe(1)
  expect(await window.page.run("shell.ask('own')")).toEqual(['own'])
  expect(asked.slice(before)).toEqual([['own']])
})

test('nothing leads the window away', async () => {
  const { session } = await window.page.ready
  const address = window.page.url()
  for (const id of ['outside', 'plain', 'file'])
    await window.page.run(`document.getElementById('${id}').click()`)
  await window.page.run("open('https://example.com/opened')?.closed ?? null", { userGesture: true })
  await window.page.run("location.href = 'https://example.com/away'; 0")
  for (const [key, code, modifiers] of [
    ['t', 84, 2],
    ['n', 78, 2],
    ['w', 87, 2],
    ['F12', 123, 0],
  ] as const) {
    const event = { key, windowsVirtualKeyCode: code, modifiers }
    await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...event })
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event })
  }
  await until(() => opened.length === 2)
  expect(opened).toEqual(['https://example.com/help', 'https://example.com/opened'])
  expect(window.page.url()).toBe(address)
  await window.page.run("document.getElementById('part').click()")
  expect(await window.page.run('location.hash')).toBe('#below')
  const root = await setup.browser.root()
  const { targetInfos } = await root.send('Target.getTargets')
  expect(targetInfos.filter(({ type }) => type === 'page')).toHaveLength(1)
})

test('a page that has crashed works again in the same window', async () => {
  for (const hidden of [false, true]) {
    if (hidden) window.hide()
    await until(() => window.page.run("shell.ask('before')").catch(() => false))
    const crashed = new Promise<void>((resolve) => {
      const stop = window.onCrashed(() => {
        stop()
        resolve()
      })
    })
    const { session } = await window.page.ready
    session.send('Page.crash').catch(() => {})
    await crashed
    await window.reload()
    expect(await window.page.run("shell.ask('again')")).toEqual(['again'])
    window.emit('news', hidden)
    expect(await window.page.run('heard')).toEqual([hidden])
    expect(window.isDestroyed()).toBe(false)
  }
  window.show()
  await until(() => window.page.run("shell.ask('shown')").catch(() => false))
})

test('gives its picture, and comes back after it was hidden', async () => {
  const picture = Buffer.from(await window.capture())
  expect(picture.subarray(1, 4).toString()).toBe('PNG')
  expect(picture.readUInt32BE(16)).toBeGreaterThan(800)

  const closed: string[] = []
  window.on('closed', () => closed.push('closed'))
  window.hide()
  // Its page runs on without a window.
  await until(() => window.page.run("shell.ask('hidden')").catch(() => false))
  await expect(window.capture()).rejects.toThrow('hidden')
  window.show()
  await until(() => window.page.run("shell.ask('shown')").catch(() => false))
  expect([window.isVisible(), closed]).toEqual([true, []])
  window.close()
  await until(() => window.isDestroyed())
  expect(closed).toEqual(['closed'])
})

test('closed while its page is at work it only leaves the screen', async () => {
  const working = openAt({})
  await working.loaded
  const hold = 'onbeforeunload = (event) => event.preventDefault(); 0'
  await working.page.run(hold, { userGesture: true })
  working.close()
  await until(() => working.isMinimized())
  // Whoever leads the seller to a place in it need not wait for another page.
  expect(working.isVisible()).toBe(true)
  expect(await working.page.run("shell.ask('at work')")).toEqual(['at work'])

  // The person brings it back from the task bar and closes it again. Without a window manager it never left.
  const { target } = await working.page.ready
  const sent = vi.spyOn(target.root, 'send')
  working.close()
  const minimized = expect.objectContaining({ bounds: { windowState: 'minimized' } })
  await expect.poll(() => sent.mock.calls).toContainEqual(['Browser.setWindowBounds', minimized])
  sent.mockRestore()
  working.show()
  expect([working.isVisible(), working.isMinimized()]).toEqual([true, false])
  await working.page.run('onbeforeunload = null; 0')
  working.close()
  await until(() => working.isDestroyed())
})

test('a window whose screen is gone comes to one that is there', async () => {
  const lost = openAt({ x: 20_000, y: 40 })
  await lost.loaded
  await until(async () => (await lost.page.run<number>('screenX')) < 5000)
  lost.destroy()
})

test('what a person types stays out of the profile', async () => {
  const last = openAt({})
  await last.loaded
  const { session } = await last.page.ready
  await last.page.run("document.getElementById('email').focus()")
  await session.send('Input.insertText', { text: 'mina@example.com' })
  // A new entry in the history, with which the browser would save the fields.
  await last.page.run("document.getElementById('part').click()", { userGesture: true })
  await until(async () => (await last.page.run('location.hash')) === '#below')
  await setup.browser.close()
  const profile = await readdir(join(setup.folder, 'browser'), { recursive: true, withFileTypes: true })
  const files = profile.filter((entry) => entry.isFile())
  const contents = await Promise.all(files.map((entry) => readFile(join(entry.parentPath, entry.name))))
  const telling = files.filter((_, index) =>
    (['utf8', 'utf16le'] as const).some((code) => contents[index]!.includes(Buffer.from('mina@', code))),
  )
  expect(telling.map(({ name }) => name)).toEqual([])
})

test('who exits the browser in the menu of another window has not closed the application', async () => {
  const root = await setup.browser.root()
  /** As the browser does it, and not we. */
  const close = async (...which: ('main' | 'login')[]) => {
    const { targetInfos } = await root.send('Target.getTargets')
    const pages = targetInfos.filter(({ type }) => type === 'page')
    for (const one of which) {
      const found = pages.find(({ url }) => url.startsWith('file:') === (one === 'main'))
      await root.send('Target.closeTarget', { targetId: found?.targetId ?? '' })
    }
  }
  window.destroy()
  for (const { closed, lost } of [
    { closed: ['main', 'login'] as const, lost: { hidden: false } },
    { closed: ['login', 'main'] as const, lost: { hidden: false } },
    { closed: ['main'] as const, lost: undefined },
  ]) {
    const [login, main] = [setup.openWindow(), openAt({})]
    setup.windows.add(main)
    await main.loaded
    await close(...closed)
    await until(() => main.isDestroyed())
    expect(main.lost).toEqual(lost)
    login.destroy()
  }
})
