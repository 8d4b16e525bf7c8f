import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { check } from './check'
import { show } from './show'
import { startStandIns } from './stand-ins'

/*
 * `npm run demo` starts the outside services on this machine, with a small standIns in them, and the application on top.
 * `npm run demo -- --check` walks the same demo without a person.
 */

const folder = mkdtempSync(join(tmpdir(), 'kovela-demo-'))
const standIns = await startStandIns()
try {
  const held = process.argv.includes('--check') ? await check(standIns, folder) : await show(standIns, folder)
  process.exitCode = held ? 0 : 1
} finally {
  await standIns.stop()
  rmSync(join(folder, 'data'), { recursive: true, force: true })
}
