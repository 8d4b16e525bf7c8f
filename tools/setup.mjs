// Makes a new clone ready to run: packages, a browser, and where they are missing a display and a Korean font. On a
// machine that has them it only looks.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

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

// One of the packages downloads the browser.
const { prepareDesktop } = await import('./desktop.mjs')
const problem = await prepareDesktop()
if (problem !== undefined) {
  console.error(problem)
  process.exit(1)
}
