import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { check } from './check'
import { show } from './show'
import { startStandIns } from './stand-ins'

/*
 * `npm run demo` starts stand-ins for the outside services, with a small shop in them, and opens the application.
 * `npm run demo -- --check` does the same without a person and tests it step by step.
 */

const folder = mkdtempSync(join(tmpdir(), 'kovela-demo-'))
const standIns = await startStandIns()
try {
  const passed = process.argv.includes('--check')
    ? await check(standIns, folder)
    : await show(standIns, folder)
  process.exitCode = passed ? 0 : 1
} finally {
  await standIns.stop()
  rmSync(join(folder, 'data'), { recursive: true, force: true })
}
