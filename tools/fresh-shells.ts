import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest'
import { testProcess } from '../platform/chromium/test-process'
import { type TestShell, testShell } from '../platform/chromium/test-shell'
import { type FakeServer, type Site, startFakeServer } from '../stand-ins/server'

/**
 * For a test file: one browser that reaches these stand-ins, and for each test a new data folder and a new shell.
 * `start` gets them before the test. The returned function ends the browser and starts again on the same data.
 */
export function freshShells(
  sites: readonly Site<any>[],
  start: (shell: TestShell, dataFolder: string) => void,
) {
  let server: FakeServer
  let browserFolder: string
  let browser: ReturnType<typeof testProcess>
  let dataFolder: string
  let shell: TestShell
  const open = () => {
    shell = testShell({ dataFolder, standIns: server.address, browser })
    start(shell, dataFolder)
  }

  beforeAll(async () => {
    server = await startFakeServer(sites)
    browserFolder = await mkdtemp(join(tmpdir(), 'fresh-shells-browser-'))
    browser = testProcess(browserFolder, server.address)
  })
  afterAll(async () => {
    await browser.close()
    await server.stop()
    await rm(browserFolder, { recursive: true, force: true, maxRetries: 5 })
  })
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
