import { createInterface } from 'node:readline'
import { Duplex, PassThrough } from 'node:stream'
import { runInNewContext } from 'node:vm'
import { expect, test, vi } from 'vitest'
import type { AppWindow, AppWindowOptions, Shell } from '../../platform/shell'
import type { KovelaBridge } from '../../shared/bridge-contract'
import { FakeKeyStore } from '../account/fake-key-store'
import { systemClock } from '../base/clock'
import { Emitter } from '../base/events'
import { HttpClient } from '../base/http-client'
import { serveHand } from './development-hand'
import { MainWindow } from './main-window'
import { emitToPage } from './page-events'
import { start } from './start'

/** A window that runs the real bridge; all that crosses it travels as plain data. */
function fakeWindow(options: AppWindowOptions) {
  const closed = new Emitter()
  const events = new Emitter<{ channel: string; payload: unknown }>()
  const plain = (value: unknown) => (value === undefined ? undefined : JSON.parse(JSON.stringify(value)))
  const transport = {
    call: async (channel: string, args: unknown[]) => plain(await options.onCall(channel, plain(args))),
    listen: (wanted: string, listener: (payload: unknown) => void) =>
      events.on(({ channel, payload }) => channel === wanted && listener(payload)),
  }
  const scope: { transport: unknown; kovela?: KovelaBridge } = { transport }
  runInNewContext(`${options.bridge}.expose(transport, 'linux')`, scope)
  let destroyed = false
  const window = {
    loaded: Promise.resolve(),
    page: { run: async (script: string) => plain(await runInNewContext(script, scope)) },
    isDestroyed: () => destroyed,
    isMinimized: () => true,
    restore: vi.fn(),
    show: vi.fn(),
    focus: vi.fn(),
    close() {
      destroyed = true
      closed.emit()
    },
    on: (_event: string, listener: () => void) => closed.on(listener),
    emit: (channel: string, payload: unknown) => events.emit({ channel, payload: plain(payload) }),
  }
  return { window, kovela: scope.kovela }
}

function fakeShell(platform = 'linux', alone = true) {
  const windows: ReturnType<typeof fakeWindow>[] = []
  const allClosed = new Emitter()
  const laterLaunch = new Emitter()
  const quit = vi.fn()
  const writeText = vi.fn(async (_text: string) => {})
  const shell = {
    app: {
      info: { platform },
      ready: Promise.resolve(),
      lockInstance: async (listener: () => void) => {
        laterLaunch.on(listener)
        return alone
      },
      onAllWindowsClosed: allClosed.on,
      onActivate: () => () => {},
      onWillQuit: () => () => {},
      quit,
    },
    clipboard: { writeText },
    keyStore: new FakeKeyStore(),
    onWindowsLost: () => () => {},
    openAppWindow(options: AppWindowOptions): AppWindow {
      const opened = fakeWindow(options)
      windows.push(opened)
      opened.window.on('closed', () => allClosed.emit())
      // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- as much of it as is used here
      return opened.window as unknown as AppWindow
    },
  }
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- as much of it as is used here
  return { shell: shell as unknown as Shell, windows, laterLaunch, quit, writeText }
}

const line = { launchedAtLogin: false, asInstalled: false }
const places = { page: 'index.html', dataFolder: 'no folder' }

test('the page copies a text through its bridge', async () => {
  const { shell, windows, writeText } = fakeShell()
  await start(shell, line, places)
  const kovela = windows[0]?.kovela
  expect(kovela?.platform).toBe('linux')
  expect(await kovela?.app.copyText('주문 1')).toEqual({ ok: true })
  expect(writeText).toHaveBeenCalledWith('주문 1')
  expect(await kovela?.orders.get()).toEqual({
    ok: false,
    error: { code: 'NOT_IMPLEMENTED', message: '아직 준비 중인 기능입니다.' },
  })
})

test('a later launch shows the window that is there, and opens one where none is', async () => {
  const { shell, windows, laterLaunch } = fakeShell('darwin')
  await start(shell, line, places)
  laterLaunch.emit()
  expect(windows).toHaveLength(1)
  for (const done of ['restore', 'show', 'focus'] as const) {
    expect(windows[0]?.window[done]).toHaveBeenCalledOnce()
  }
  windows[0]?.window.close()
  laterLaunch.emit()
  expect(windows).toHaveLength(2)
})

test.each([
  ['linux', 1],
  ['darwin', 0],
])('on %s the last window to close quits %i times', async (platform, times) => {
  const { shell, windows, quit } = fakeShell(platform)
  await start(shell, line, places)
  windows[0]?.window.close()
  expect(quit).toHaveBeenCalledTimes(times)
})

test('a second instance ends without a window', async () => {
  const { shell, windows, quit } = fakeShell('linux', false)
  await start(shell, line, places)
  expect([windows.length, quit.mock.calls.length]).toEqual([0, 1])
})

test('the development hand works the page, says what fails, and ends the application with its pipe', async () => {
  const { shell, quit } = fakeShell()
  const mainWindow = new MainWindow({ shell, page: 'index.html', answer: async () => ({ ok: true }) })
  const [there, back] = [new PassThrough(), new PassThrough()]
  const http = new HttpClient({ clock: systemClock })
  const pipe = Duplex.from({ readable: there, writable: back })
  const tell = serveHand(pipe, { shell, http, mainWindow, emit: emitToPage(mainWindow.current) })
  const answers = createInterface({ input: back })[Symbol.asyncIterator]()
  const ask = async (id: number, deed: string, options?: unknown) => {
    there.write(`${JSON.stringify({ id, do: deed, with: options })}\n`)
    return JSON.parse((await answers.next()).value)
  }

  expect(await ask(1, 'page.run', { script: '1' })).toMatchObject({ id: 1, ok: false })
  expect(await ask(2, 'window.show')).toEqual({ id: 2, ok: true })
  const listen = 'kovela.app.onNavigate((view) => { seen = view })'
  expect(await ask(3, 'page.run', { script: `${listen}, kovela.platform` })).toMatchObject({ value: 'linux' })
  await ask(4, 'page.emit', { space: 'app', name: 'onNavigate', payload: 'inquiries' })
  expect(await ask(5, 'page.run', { script: 'seen' })).toMatchObject({ value: 'inquiries' })
  tell('page-shown')
  expect(JSON.parse((await answers.next()).value)).toEqual({ event: 'page-shown' })
  expect(quit).not.toHaveBeenCalled()
  there.end()
  await vi.waitFor(() => expect(quit).toHaveBeenCalled())
})
