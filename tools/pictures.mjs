// Pictures of the page's screens, in both themes and widths: `npm run pictures [-- name]`.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { tmpdir } from 'node:os'

const folder = process.env.KOVELA_PICTURES ?? join(tmpdir(), 'kovela-pictures')
const named = process.argv[2] ? ['--testNamePattern', process.argv[2]] : []
const { status } = spawnSync(
  process.execPath,
  ['node_modules/vitest/vitest.mjs', 'run', 'renderer/scenes.test.ts', ...named],
  {
    cwd: join(import.meta.dirname, '..'),
    stdio: 'inherit',
    env: { ...process.env, KOVELA_PICTURES: folder },
  },
)
console.log(`The pictures are in ${folder}`)
process.exitCode = status ?? 1
