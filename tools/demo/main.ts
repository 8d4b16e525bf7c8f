import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { check } from './check'
import { show } from './show'
import { startShop } from './shop'

/*
 * `npm run demo` starts the outside services on this machine, with a small shop in them, and the application on top.
 * `npm run demo -- --check` walks the same road without a person.
 */

const folder = mkdtempSync(join(tmpdir(), 'kovela-demo-'))
const shop = await startShop()
try {
  const held = process.argv.includes('--check') ? await check(shop, folder) : await show(shop, folder)
  process.exitCode = held ? 0 : 1
} finally {
  await shop.stop()
  rmSync(join(folder, 'data'), { recursive: true, force: true })
}
