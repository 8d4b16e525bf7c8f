import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest'
import { type TestShell, testShell } from '../../platform/chromium/test-shell'
import type { Site } from '../../stand-ins/server'
import { type StandInBrowser, standInBrowser } from './stand-in-browser'

/**
 * For a test file: a browser that reaches these stand-ins, and for each test a new data folder and a new shell.
 * `start` gets them before the test. The returned function ends the browser and starts again on the same data.
 */
export function freshShells(
  sites: readonly Site<any>[],
  start: (shell: TestShell, dataFolder: string) => void,
) {
  let at: StandInBrowser
  let dataFolder: string
  let shell: TestShell
  const open = () => {
    shell = testShell({ dataFolder, browser: at.browser })
    start(shell, dataFolder)
  }

  beforeAll(async () => {
    at = await standInBrowser(sites)
  })
  afterAll(() => at.close())
  beforeEach(async () => {
    dataFolder = await mkdtemp(join(tmpdir(), 'fresh-shells-'))
    open()
  })
  afterEach(async () => {
    for (const site of sites) site.clearFailures()
    await shell.leave()
    await rm(dataFolder, { recursive: true, force: true, maxRetries: 5 })
  })
  return async () => {
    await shell.close()
    open()
  }
}
