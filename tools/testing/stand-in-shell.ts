import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { systemClock } from '../../main/base/clock'
import { unpacedGovernor } from '../../main/market/traffic/unpaced-governor'
import { testShell } from '../../platform/chromium/test-shell'
import type { Cookie, Shell } from '../../platform/shell'
import type { Site } from '../../stand-ins/server'
import { SimulatedDesktop } from '../simulated/desktop'
import { Network } from '../simulated/network'
import { standInBrowser, type StandInBrowserOptions } from './stand-in-browser'

export interface StandInShellOptions extends StandInBrowserOptions {
  /** Opens a real browser, for what depends on one. */
  browser?: boolean
}

interface Opened {
  shell: Pick<Shell, 'session' | 'openWindow' | 'openHiddenPage'>
  end: () => unknown
}

/** A desktop that reaches these stand-ins, and a governor that slows nothing down. For tests and measurements. */
export async function standInShell(
  sites: readonly Site<any>[],
  { browser = false, ...options }: StandInShellOptions = {},
) {
  const dataFolder = await mkdtemp(join(tmpdir(), 'stand-in-shell-'))
  const { shell, end } = browser ? await inBrowser(sites, dataFolder, options) : simulated(sites)
  return {
    dataFolder,
    shell,
    governor: unpacedGovernor(),
    close: async () => {
      await end()
      await rm(dataFolder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

function simulated(sites: readonly Site<any>[]): Opened {
  const clock = systemClock
  const shell = new SimulatedDesktop({ clock, network: new Network({ clock, sites }) })
  return { shell, end: () => shell.end() }
}

async function inBrowser(
  sites: readonly Site<any>[],
  dataFolder: string,
  options: StandInBrowserOptions,
): Promise<Opened> {
  const standIn = await standInBrowser(sites, options)
  const shell = testShell({ dataFolder, browser: standIn.browser })
  const end = async () => {
    await shell.leave()
    await standIn.close()
  }
  return { shell, end }
}

/** The cookie of a login, as a stand-in returns it, in the form in which a browser session takes it. */
export const loginCookie = (login: Pick<Cookie, 'name' | 'value' | 'domain'>): Cookie => ({
  ...login,
  hostOnly: false,
  path: '/',
  secure: true,
  httpOnly: true,
})
