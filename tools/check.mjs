// Checks types, lint rules, format and build in some ten seconds: `npm run check`.
import { spawn } from 'node:child_process'
import { join } from 'node:path'

const root = join(import.meta.dirname, '..')
const bin = (name) => join(root, 'node_modules/.bin', name)

/** Runs a command and shows its output only at the end, so that the outputs of parallel checks do not mix. */
const run = (title, command, ...args) =>
  new Promise((resolve) => {
    const started = Date.now()
    const child = spawn(command, args, { cwd: root, env: { ...process.env, FORCE_COLOR: '0' } })
    const output = []
    child.stdout.on('data', (data) => output.push(data))
    child.stderr.on('data', (data) => output.push(data))
    child.on('error', (error) => output.push(Buffer.from(String(error))))
    child.on('close', (code) => {
      const passed = code === 0
      const seconds = ((Date.now() - started) / 1000).toFixed(1)
      console.log(`${passed ? 'ok  ' : 'FAIL'} ${title} (${seconds} s)`)
      if (!passed) process.stdout.write(Buffer.concat(output))
      resolve(passed)
    })
  })

const types = (part) => run(`types: ${part}`, bin('tsc'), '--project', `tsconfig.${part}.json`)

const checks = await Promise.all([
  run('format', bin('biome'), 'format', '.'),
  run('lint', bin('oxlint'), '--config', 'oxlint.config.mjs', '--type-aware', '--deny-warnings'),
  ...['shared', 'page', 'node', 'tests'].map(types),
  run('build', process.execPath, 'tools/build.mjs'),
])
process.exitCode = checks.every(Boolean) ? 0 : 1
