import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { closeSync, fstatSync, mkdtempSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isNewer, readRelease } from './feed'

/**
 * Installs a package on Debian and Ubuntu. This runs as root, in a program that only root can change, and trusts nothing
 * that the person's own programs can write: not the package, nor the check that the application has made of it.
 */
function install(path: string, feed: string): number {
  const release = readRelease(feed, UPDATE_KEYS)
  if (!isNewer(release.version, VERSION)) throw new Error('This version is installed already')
  const bytes = packageOf(path, release.size)
  if (createHash('sha512').update(bytes).digest('hex') !== release.sha512) {
    throw new Error('The package is damaged')
  }
  const folder = mkdtempSync('/var/tmp/kovela-update-')
  try {
    const copy = join(folder, release.file)
    writeFileSync(copy, bytes)
    const options = ['install', '-y', '-o', 'DPkg::Lock::Timeout=60']
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    return spawnSync('/usr/bin/apt-get', [...options, copy], { stdio: 'inherit', env }).status ?? 1
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/** Reads it once: what is checked is what gets installed. */
function packageOf(path: string, size: number): Buffer {
  const file = openSync(path, 'r')
  try {
    const found = fstatSync(file)
    if (!found.isFile() || found.size !== size) throw new Error('The package is damaged')
    return readFileSync(file)
  } finally {
    closeSync(file)
  }
}

const [path = '', feed = ''] = process.argv.slice(2)
process.exitCode = install(path, feed)
