import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BrowserPlatform } from '@puppeteer/browsers'
import { expect, test, vi } from 'vitest'
import { findDownloadedBrowser } from '../platform/chromium/browser/find-browser.mjs'
import { downloadBrowser } from './desktop.mjs'

/** A zip with the file `chrome-linux64/chrome`, a shell script that prints "Chrome". */
const ZIP =
  'UEsDBBQAAAAAAAAAIQBsq7lGFgAAABYAAAAVAAAAY2hyb21lLWxpbnV4NjQvY2hyb21lIyEvYmluL3NoCmVjaG8gQ2hyb21lClBLAQIUAxQAAAAAAAAAIQBsq7lGFgAAABYAAAAVAAAAAAAAAAAAAADtgQAAAABjaHJvbWUtbGludXg2NC9jaHJvbWVQSwUGAAAAAAEAAQBDAAAASQAAAAAA'

test.runIf(process.platform === 'linux')('a machine without a browser gets one, and finds it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kovela-download-'))
  const server = createServer((_, response) => response.end(Buffer.from(ZIP, 'base64')))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  vi.stubEnv('XDG_CACHE_HOME', folder)
  vi.spyOn(console, 'log').mockImplementation(() => {})
  try {
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- it listens on a port
    const { port } = server.address() as AddressInfo
    const program = await downloadBrowser({
      baseUrl: `http://127.0.0.1:${port}`,
      platform: BrowserPlatform.LINUX,
    })
    expect(execFileSync(program, { encoding: 'utf8' })).toBe('Chrome\n')
    expect(findDownloadedBrowser()).toBe(program)
  } finally {
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    server.close()
    rmSync(folder, { recursive: true })
  }
})
