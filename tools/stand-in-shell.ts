import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { unpacedGovernor } from '../main/market/traffic/unpaced-governor'
import { testShell } from '../platform/chromium/test-shell'
import type { Cookie } from '../platform/shell'
import type { Site } from '../stand-ins/server'
import { standInBrowser, type StandInBrowserOptions } from './stand-in-browser'

/** A browser that reaches these stand-ins, and a governor that slows nothing down. For tests and measurements. */
export async function standInShell(sites: readonly Site<any>[], options?: StandInBrowserOptions) {
  const standIn = await standInBrowser(sites, options)
  const dataFolder = await mkdtemp(join(tmpdir(), 'stand-in-shell-'))
  const shell = testShell({ dataFolder, browser: standIn.browser })
  return {
    dataFolder,
    shell,
    governor: unpacedGovernor(),
    close: async () => {
      await shell.leave()
      await standIn.close()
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
