import { existsSync, mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

const prefix = 'kovela-tests-'

/**
 * Gives a run of tests a folder of its own for temporary files, and deletes it at the end: browsers that end with their
 * test process leave their profile behind. Each project of the run calls it.
 */
export function setup() {
  if (basename(tmpdir()).startsWith(prefix)) return undefined
  const folder = mkdtempSync(join(tmpdir(), prefix))
  // One of them is read on each system.
  for (const name of ['TMPDIR', 'TEMP', 'TMP']) process.env[name] = folder
  return async () => {
    // The browsers end a moment after the tests, and write into the folder until then.
    for (let tries = 0; existsSync(folder) && tries < 20; tries++) {
      await rm(folder, { recursive: true, force: true }).catch(() => {})
      await delay(200)
    }
  }
}
