import { chmodSync, existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { testProcess } from '../test-process'
import { findBrowser } from './find-browser.mjs'

const real = findBrowser()
let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'browsers-'))
  vi.stubEnv('KOVELA_BROWSER', '')
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
})
// A browser may still write for a moment after its end. The run removes the folders of all its tests.
afterEach(() => void vi.unstubAllEnvs())

/** The first browser that is found. It counts its starts. */
function install(script: string, version = '200.0.0.0') {
  const [program, starts] = [join(folder, 'chromium'), join(folder, 'starts')]
  const lines = ['#!/bin/sh', `[ "$1" = --version ] && exec echo Chromium ${version}`, `echo >>'${starts}'`]
  writeFileSync(program, [...lines, script].join('\n'))
  chmodSync(program, 0o700)
  return { program, starts: () => (existsSync(starts) ? readFileSync(starts, 'utf8').length : 0) }
}

async function start() {
  const browser = testProcess(join(folder, 'profile'))
  try {
    const { product } = await (await browser.root()).send('Browser.getVersion')
    return product
  } finally {
    await browser.close()
  }
}

const forbids = 'echo DevTools remote debugging is disallowed by the system admin. >&2; sleep 60'

test.runIf(process.platform === 'linux').each([
  { name: 'forbidden by a policy', script: forbids, starts: 1 },
  { name: 'broken', script: 'exit 1', starts: 1 },
  { name: 'too old', script: `exec '${real}' "$@"`, version: '100.0.0.0', starts: 0 },
])('another browser serves when the first one is $name, and does so from then on', async (first) => {
  const installed = install(first.script, first.version)
  expect(await start()).toContain('Chrom')
  expect(await start()).toContain('Chrom')
  expect(installed.starts()).toBe(first.starts)
})

test.runIf(process.platform === 'linux')(
  'a browser that has only finished its update is started again',
  async () => {
    const mark = join(folder, 'updated')
    const script = `[ -e '${mark}' ] && exec '${real}' "$@"; touch '${mark}'; exit 0`
    vi.stubEnv('KOVELA_BROWSER', install(script).program)
    expect(await start()).toContain('Chrom')
  },
)

test.runIf(process.platform === 'linux')(
  'says which browsers were tried, and what is wrong with them',
  async () => {
    vi.stubEnv('KOVELA_BROWSER', install(forbids).program)
    const browser = testProcess(join(folder, 'profile'))
    await expect(browser.root()).rejects.toMatchObject({ fault: 'forbidden' })
    expect(browser.failed).toEqual([{ name: 'Chromium', version: '200.0.0.0', fault: 'forbidden' }])
  },
)
