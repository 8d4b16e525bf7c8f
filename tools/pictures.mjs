// Pictures of the page's screens, in both themes and widths: `npm run pictures [-- name]`.
import { spawnSync } from 'node:child_process'
import { rmSync, existsSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const folder = process.env.KOVELA_PICTURES ?? join(tmpdir(), 'kovela-pictures')
const named = process.argv[2] ? ['--testNamePattern', process.argv[2]] : []
const vitest = (command, options, ...more) =>
  spawnSync(
    process.execPath,
    ['node_modules/vitest/vitest.mjs', command, 'renderer/pictures/', ...named, ...more],
    {
      cwd: join(import.meta.dirname, '..'),
      env: { ...process.env, KOVELA_PICTURES: folder },
      ...options,
    },
  )

const listed = vitest('list', { encoding: 'utf8', stdio: ['ignore', 'pipe', 'inherit'] }, '--json')
const looks = ['light', 'dark'].flatMap((theme) => [1440, 1180].map((width) => `${theme}-${width}`))
const pictures = JSON.parse(listed.stdout).flatMap(({ name }) =>
  looks.map((look) => join(folder, `${name}-${look}.png`)),
)
if (pictures.length === 0) {
  console.error(`No picture is called ${process.argv[2]}.`)
  process.exit(1)
}
// Those of the last run must not pass for new ones.
for (const picture of pictures) rmSync(picture, { force: true })

// Ctrl+C ends the drawing, and what is missing then is still told.
process.on('SIGINT', () => {})
const { status } = vitest('run', { stdio: 'inherit' })
const missing = pictures.filter((picture) => !existsSync(picture))
console.log(`${pictures.length - missing.length} of ${pictures.length} pictures are in ${folder}`)
if (missing.length > 0) console.log(`Missing:\n${missing.join('\n')}`)
process.exitCode = status || (missing.length > 0 ? 1 : 0)
