// Makes what people install: `npm run package -- windows|debian|mac [--never-updated] [--try] [--to=<folder>]`. Runs on Debian.
import { mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { constants } from '../constants.mjs'
import { root } from './common.mjs'
import { packageDebian } from './debian.mjs'
import { packageMac } from './mac.mjs'
import { packageWindows } from './windows.mjs'

const packagers = { windows: packageWindows, debian: packageDebian, mac: packageMac }
const [target, ...options] = process.argv.slice(2)
const packager = packagers[target]
if (packager === undefined) {
  console.error(`npm run package -- ${Object.keys(packagers).join('|')}`)
  process.exit(2)
}
const to = resolve(root, options.find((option) => option.startsWith('--to='))?.slice(5) ?? 'packages')
const version = JSON.parse(constants(true).VERSION)
if (!process.env.KOVELA_UPDATE_KEYS && !options.includes('--never-updated')) {
  console.error(`KOVELA_UPDATE_KEYS names no key, so this copy could never update itself (see tools/package/README.md).
To try it on your own computers, add --never-updated.`)
  process.exit(1)
}

mkdirSync(to, { recursive: true })
const work = mkdtempSync(join(tmpdir(), 'kovela-package-'))
try {
  for (const file of [await packager({ to, version, work })].flat()) {
    console.log(`${file} (${(statSync(file).size / 1024 / 1024).toFixed(1)} MB)`)
  }
} finally {
  rmSync(work, { recursive: true, force: true })
}
if (options.includes('--try')) {
  const { tryPackage } = await import(`./try-${target}.mjs`)
  await tryPackage()
}
