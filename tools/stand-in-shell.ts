import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { unpacedGovernor } from '../main/market/unpaced-governor'
import { testShell } from '../platform/chromium/test-shell'
import type { Cookie } from '../platform/shell'
import { type Site, startFakeServer } from '../stand-ins/server'

/** A browser that reaches these stand-ins, and a governor that slows nothing down. For tests and measurements. */
export async function standInShell(sites: readonly Site<any>[]) {
  const dataFolder = await mkdtemp(join(tmpdir(), 'stand-in-shell-'))
  const server = await startFakeServer(sites)
  const shell = testShell({ dataFolder, standIns: server.address })
  // Without a page that stays, the browser would open a window for each hidden one.
  await shell.openHiddenPage('persist:stays')
  return {
    dataFolder,
    shell,
    governor: unpacedGovernor(),
    close: async () => {
      await shell.close()
      await server.stop()
      await rm(dataFolder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

/** The cookie of a login, as a stand-in returns it, in the form in which a browser session takes it. */
export const loginCookie = (login: Pick<Cookie, 'name' | 'value' | 'domain'>): Cookie => ({
  ...login,
  hostOnly: false,
  path: '/',
  secure: true,
  httpOnly: true,
})
