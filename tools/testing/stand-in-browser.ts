import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ChromiumProcess } from '../../platform/chromium/browser/browser-process'
import { inTests, switchesInTests, testProcess } from '../../platform/chromium/test-process'
import { type Site, startFakeServer } from '../../stand-ins/server'

export interface StandInBrowserOptions {
  /** Gives each page a process of its own, so that one that hangs or crashes takes no other along. */
  ownProcesses?: boolean
}

/** A browser that reaches stand-ins. */
export interface StandInBrowser {
  browser: ChromiumProcess
  /** Ends the stand-ins, and the browser unless other tests go on with it. */
  close(): Promise<void>
}

/** The browser of all test files that run in this process, one after another. It ends with the process. */
let shared: ReturnType<typeof startBrowser> | undefined

/** Opens a browser that reaches these stand-ins. Its start takes longer than most tests, so they share one. */
export async function standInBrowser(
  sites: readonly Site<any>[],
  options: StandInBrowserOptions = {},
): Promise<StandInBrowser> {
  if (!inTests || options.ownProcesses) {
    const { folder, server, browser } = await startBrowser(sites, options)
    const close = async () => {
      await browser.close()
      await server.stop()
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    }
    return { browser, close }
  }
  shared ??= startBrowser([], options)
  const { server, browser } = await shared
  server.play(sites)
  return { browser, close: async () => server.play([]) }
}

async function startBrowser(sites: readonly Site<any>[], { ownProcesses }: StandInBrowserOptions) {
  const folder = await mkdtemp(join(tmpdir(), 'stand-in-browser-'))
  const server = await startFakeServer(sites)
  // Which sites a shared browser will need is not known yet.
  const hosts = sites.length === 0 ? ['*'] : server.address.hosts
  const switches = ownProcesses ? [] : switchesInTests
  const browser = testProcess(folder, { ...server.address, hosts }, switches)
  // Without a page that stays, the browser would open a window for each hidden one.
  await (await browser.targets()).openHidden()
  return { folder, server, browser }
}
