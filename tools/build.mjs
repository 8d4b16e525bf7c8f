// Builds everything that runs: `node tools/build.mjs [--release] [--to=<folder of this project>]`, to out/ unless told.
import { cp, rm } from 'node:fs/promises'
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'esbuild'
import { buildPage } from './build-page.mjs'
import { constants } from './constants.mjs'
import { textModulesForEsbuild } from './text-modules.mjs'

const root = join(import.meta.dirname, '..')
const to = process.argv.find((argument) => argument.startsWith('--to='))?.slice(5)
const out = join(root, to || 'out')
// It is emptied first, so a folder that was named may hold nothing else.
if (to && existsSync(out) && readdirSync(out).length > 0 && !existsSync(join(out, 'main.js'))) {
  throw new Error(`${out} holds something else than an earlier build`)
}
const release = process.argv.includes('--release')

const shared = {
  absWorkingDir: root,
  bundle: true,
  charset: 'utf8',
  legalComments: 'none',
  logLevel: 'warning',
  define: constants(release),
  plugins: [textModulesForEsbuild({ release })],
}

const processes = {
  main: 'main/app/main.ts',
  ...(release ? {} : { demo: 'tools/demo/main.ts', bench: 'tools/bench/main.ts' }),
}

await rm(out, { recursive: true, force: true })
await Promise.all([
  build({
    ...shared,
    entryPoints: processes,
    outdir: out,
    platform: 'node',
    target: 'node20.19',
    format: 'esm',
    packages: 'external',
    // The maps would bring along the source of all that is left out of a release.
    sourcemap: !release,
    minifySyntax: release,
    // What is imported later lies in a file of its own, and costs the start nothing.
    splitting: true,
  }),
  buildPage(join(out, 'page'), { release }),
  existsSync(join(root, 'assets')) && cp(join(root, 'assets'), join(out, 'assets'), { recursive: true }),
])
