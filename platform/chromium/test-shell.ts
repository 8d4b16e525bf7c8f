import { randomBytes } from 'node:crypto'
import { DesktopKeyStore } from '../desktop/key-store'
import type { Shell } from '../shell'
import { ChromiumProcess } from './browser/browser-process'
import type { StandInHosts } from './parts'
import { ChromiumSession } from './sessions/session'
import { Windows } from './windows/windows'

const storeKey = randomBytes(32)

export interface TestShell extends Pick<Shell, 'session' | 'openWindow' | 'openHiddenPage'> {
  /** Saves all sessions and ends the browser. A new shell on the same folder continues with them. */
  close(): Promise<void>
}

interface TestShellOptions {
  dataFolder: string
  standIns: StandInHosts
  /** How long an unused session stays open. */
  idleMs?: number
}

/** The sessions and windows of the real shell. Tests can end them and start them again within one process. */
export function testShell({ dataFolder, standIns, idleMs }: TestShellOptions): TestShell {
  const browser = new ChromiumProcess({
    folder: `${dataFolder}/browser`,
    windowClass: 'shell-test',
    standIns,
  })
  const keyStore = new DesktopKeyStore({ internalName: 'test', storeKey })
  const sessions = new Map<string, ChromiumSession>()
  const session = (partition: string) => {
    const known =
      sessions.get(partition) ?? new ChromiumSession(partition, { dataFolder, browser, keyStore, idleMs })
    sessions.set(partition, known)
    return known
  }
  const windows = new Windows({
    browser,
    hold: (partition) => session(partition).hold(),
    onAllClosed() {},
  })
  return {
    session,
    openWindow: (window) => windows.open(window),
    openHiddenPage: (partition) => windows.openHidden(partition),
    async close() {
      await Promise.all([...sessions.values()].map(({ cookies }) => cookies.flush()))
      await browser.close()
    },
  }
}
