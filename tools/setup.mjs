// Installs what a new clone needs to run. On a prepared machine it changes nothing.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findBrowser } from '../platform/chromium/browser/find-browser.mjs'

const root = join(import.meta.dirname, '..')

const wanted = createHash('sha256')
  .update(readFileSync(join(root, 'package-lock.json')))
  .digest('hex')
const stamp = join(root, 'node_modules/.installed-for')
const installed = existsSync(stamp) ? readFileSync(stamp, 'utf8') : ''
if (installed !== wanted) {
  console.log('Installing packages …')
  const { status } = spawnSync('npm', ['ci', '--no-audit', '--no-fund'], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  })
  if (status !== 0) {
    console.error('The packages could not be installed. Is the package registry reachable?')
    process.exit(1)
  }
  writeFileSync(stamp, wanted)
}

if (findBrowser() === undefined) {
  console.error(
    'No Chromium, Chrome or Edge was found: install one (on Debian `apt-get install chromium`), or name its program in KOVELA_BROWSER.',
  )
  process.exit(1)
}
