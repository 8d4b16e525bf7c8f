/*
 * Runs `MainWindow` together with the real `WindowReturn` on a fake clock and a fake shell. Each
 * test opens the window, lets it end or crash, moves the clock on and compares when windows were
 * opened with how often the page was shown and the person told.
 */
import { expect, test } from 'vitest'
import type { AppWindow } from '../../../platform/shell'
import { CodedError } from '../../base/errors'
import { Emitter } from '../../base/events'
import { fakeClock } from '../../base/fake-clock'
import { MINUTE, SECOND } from '../../../shared/base/time'
import { MainWindow } from './main-window'
import { WindowReturn } from './window-return'
import type { WindowPlace } from './window-state'

/** The main window on a browser that can die, and refuse to start. */
function windowOnBrowser() {
  const clock = fakeClock()
  const start = clock.now()
  const at = () => (clock.now() - start) / SECOND
  const browser = { starts: true }
  const opened: { at: number; hidden: boolean; end(lost: boolean): void; crash(): void }[] = []
  let told = 0
  let shown = 0

  function openAppWindow({ show }: { show: boolean }): AppWindow {
    const closed = new Emitter()
    const crashed = new Emitter()
    // `lost` is set before `closed` is emitted, because the listener in `MainWindow` reads it at
    // once: undefined means that a person closed the window, a value brings it back as hidden as
    // it was.
    const end = (lost: boolean) => {
      if (window.isDestroyed) return
      window.isDestroyed = true
      window.lost = lost ? { hidden: !show } : undefined
      closed.emit()
    }
    const window = { isDestroyed: false, lost: undefined as AppWindow['lost'] }
    const load = async () => {
      if (browser.starts) return
      end(true)
      throw new CodedError('NO_BROWSER', 'No browser.')
    }
    // Starts one step later, since a load that fails emits `closed`, and `MainWindow` listens only
    // once it has been handed the window.
    let loaded = Promise.resolve().then(load)
    opened.push({ at: at(), hidden: !show, end, crash: () => crashed.emit() })
    const fake = {
      get loaded() {
        return loaded
      },
      get lost() {
        return window.lost
      },
      isDestroyed: () => window.isDestroyed,
      isMinimized: () => false,
      show() {},
      focus() {},
      on: (event: string, listener: () => void) => (event === 'closed' ? closed.on(listener) : () => {}),
      onCrashed: crashed.on,
      // Replaces `loaded`, which `MainWindow` reads again right after a reload to follow the new
      // load.
      reload: () => (loaded = load()),
    }
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- as much of it as is used here
    return fake as unknown as AppWindow
  }

  const place: Pick<WindowPlace, 'loadWindowState' | 'rememberWindowState'> = {
    // Not maximized, as the fake window has no `maximize`.
    loadWindowState: () => ({ width: 1, height: 1, minWidth: 1, minHeight: 1, maximized: false }),
    rememberWindowState() {},
  }
  const returns = new WindowReturn({ clock, tell: async () => told++ })
  const mainWindow = new MainWindow({
    shell: { openAppWindow },
    page: 'index.html',
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- all that it uses
    place: place as WindowPlace,
    returns,
    answer: async () => undefined,
  })
  mainWindow.onPageShown(() => shown++)
  const counts = () => ({ told, shown })
  return { clock, browser, opened, mainWindow, returns, counts }
}

test.each([true, false])('it comes back as it was when the browser dies: hidden %s', async (hidden) => {
  const { clock, opened, mainWindow } = windowOnBrowser()
  await mainWindow.open({ hidden })
  opened[0]?.end(true)
  expect([mainWindow.current(), mainWindow.isWanted()]).toEqual([undefined, true])
  await clock.advance(0)
  expect(opened.map((window) => window.hidden)).toEqual([hidden, hidden])
})

test('a browser that does not start again is tried ever more seldom, and the person is told once', async () => {
  const { clock, browser, opened, mainWindow, counts } = windowOnBrowser()
  await mainWindow.open()
  browser.starts = false
  opened[0]?.end(true)
  await clock.advance(20 * MINUTE)
  // The second 0 is the immediate retry. The pauses after it are 2, 10, 30, 60 and then 300
  // seconds, so the next try would come at 1302, past the 1200 that have gone by.
  expect(opened.map(({ at }) => at)).toEqual([0, 0, 2, 12, 42, 102, 402, 702, 1002])
  expect([counts().told, mainWindow.isWanted()]).toEqual([1, true])

  // A person who asks for it must not wait, nor be left without a word.
  mainWindow.showAppWindow()
  // Polled, because `showAppWindow` returns no promise to wait for.
  await expect.poll(() => counts().told).toBe(2)
  browser.starts = true
  await clock.advance(5 * MINUTE)
  expect(mainWindow.current()).toBeDefined()
  // Shown at the first opening and at the return; the failed tries in between do not count.
  expect(counts()).toEqual({ told: 2, shown: 2 })
})

test('a page that has crashed is loaded again at once, and later when it keeps crashing', async () => {
  const { clock, opened, mainWindow, counts } = windowOnBrowser()
  await mainWindow.open()
  opened[0]?.crash()
  await clock.advance(0)
  expect(counts().shown).toBe(2)
  opened[0]?.crash()
  await clock.advance(SECOND)
  // The second return waits 2 seconds, so nothing has happened after one.
  expect(counts().shown).toBe(2)
  await clock.advance(SECOND)
  expect(counts().shown).toBe(3)
  // The window outlived both crashes, so its page was reloaded and no other window opened.
  expect(opened).toHaveLength(1)
})

test('what a person has closed stays closed, and so does what could not be opened at the start', async () => {
  const { clock, opened, mainWindow } = windowOnBrowser()
  let gone = 0
  mainWindow.onPageGone(() => gone++)
  await mainWindow.open()
  opened[0]?.crash()
  expect(gone).toBe(1)
  // Closed while the reload after the crash is still due. That finds the window destroyed and no
  // longer wanted, and opens nothing.
  opened[0]?.end(false)
  expect(gone).toBe(2)
  await clock.advance(MINUTE)
  expect([opened.length, mainWindow.isWanted()]).toEqual([1, false])

  const starting = windowOnBrowser()
  starting.browser.starts = false
  await expect(starting.mainWindow.open()).rejects.toMatchObject({ code: 'NO_BROWSER' })
  // The lost window had already asked to come back before `open` rejected, so the return has to be
  // stopped here.
  starting.returns.stop()
  await starting.clock.advance(MINUTE)
  expect([starting.opened.length, starting.counts().told]).toEqual([1, 0])
})
