/*
 * Wires the Chromium shell together: one browser process is created first and then shared by the
 * sessions, the windows and the desktop layer. Persistent sessions are opened on first use and
 * kept in a map, so windows and callers that name the same partition meet in one object. News of a
 * dead browser goes through `died` to outside listeners, a step later than to those inside. At the
 * end, the sessions' cookies are flushed before the browser is closed.
 */
import { join } from 'node:path'
import { createDesktop } from '../desktop'
import { connectHost } from '../desktop/host'
import { DesktopKeyStore } from '../desktop/key-store'
import { blankPage } from '../desktop/service-page'
import type { AppWindowOptions, Shell } from '../shell'
import { ChromiumAppWindow } from './windows/app-window'
import { ChromiumProcess } from './browser/browser-process'
import { Listeners } from '../listeners'
import type { ShellOptions } from './parts'
import { ChromiumSession } from './sessions/session'
import { holdTemporary } from './sessions/temporary-session'
import { Windows } from './windows/windows'

/** The desktop on an installed Chromium: one browser process for the application's window and all sessions. */
export function createShell(options: ShellOptions): Shell {
  const { dataFolder, internalName, language, standIns } = options
  const folder = join(dataFolder, 'browser')
  const browser = new ChromiumProcess({ folder, windowClass: internalName, language, standIns })
  const host = connectHost()
  // `hostKey` stands after the spread, so it replaces any of that name in `options`; without a
  // host, or outside Windows, it is undefined.
  const keyStore = new DesktopKeyStore({
    ...options,
    hostKey: host && process.platform === 'win32' ? () => host.key() : undefined,
  })
  const sessions = new Map<string, ChromiumSession>()
  const session = (partition: string) => {
    const known = sessions.get(partition)
    if (known !== undefined) return known
    const opened = new ChromiumSession(partition, { dataFolder, browser, keyStore })
    sessions.set(partition, opened)
    return opened
  }
  const died = new Listeners<[how: string]>()
  // The sessions must have noticed it first: new windows may not use the old contexts.
  browser.onDied((how) => setImmediate(() => died.call(how)))
  const windows = new Windows({
    browser,
    // A temporary partition never enters the `sessions` map, so `end` has nothing to flush for it.
    hold: (partition) =>
      partition.startsWith('persist:') ? session(partition).hold() : holdTemporary(browser),
    // After those who wait for the end of this one window.
    onAllClosed: () => queueMicrotask(() => desktop.app.allWindowsClosed()),
  })
  const openLikeApp = (window: AppWindowOptions) =>
    new ChromiumAppWindow(window, {
      browser,
      blankPage: () => blankPage(dataFolder),
      isLeaving: windows.isLeaving,
      // `desktop` is declared further down, so this may run only after `createDesktop` has
      // returned; earlier, the access would throw.
      openOutside: (url) => {
        desktop.openExternal(url).catch((error) => console.error('An address could not be opened.', error))
      },
    })
  let appWindow: ChromiumAppWindow | undefined
  const desktop = createDesktop(
    options,
    {
      process: browser,
      version: () => browser.version,
      async end() {
        // `allSettled` waits for all and never rejects, so a session that fails to save keeps
        // neither the others from being saved nor the browser from closing.
        const saved = await Promise.allSettled([...sessions.values()].map(({ cookies }) => cookies.flush()))
        for (const result of saved) {
          if (result.status === 'rejected') console.error('A session could not be saved.', result.reason)
        }
        await browser.close()
      },
      openDialog: openLikeApp,
      appWindow: () => appWindow,
    },
    host,
  )
  // Members after the spread win over those of the same name from `desktop`.
  return {
    ...desktop,
    keyStore,
    userAgent(text) {
      browser.userAgent = text
    },
    session,
    openWindow: (window) => windows.open(window),
    openHiddenPage: (partition) => windows.openHidden(partition),
    windowBegun: () => browser.launched,
    failedBrowsers: () => browser.failed,
    onBrowserDied: (listener) => died.add(listener),
    openAppWindow(window) {
      const opened = openLikeApp(window)
      appWindow = opened
      opened.on('closed', () => {
        // A window that closes late must not clear a newer one that has taken its place.
        if (appWindow === opened) appWindow = undefined
      })
      windows.add(opened)
      return opened
    },
  }
}

export type { ShellOptions, StandInHosts } from './parts'
