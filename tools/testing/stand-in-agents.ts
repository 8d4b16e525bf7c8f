import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { installAgents } from '../../stand-ins/agents/install'

/** For tests: the stand-in agents in this folder, ready to run. */
export function testAgents(folder: string) {
  const script = join(folder, 'agents.mjs')
  buildSync({
    entryPoints: ['stand-ins/agents/main.ts'],
    outfile: script,
    bundle: true,
    platform: 'node',
    format: 'esm',
    // Some of the libraries still load others with `require`.
    banner: {
      js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);",
    },
  })
  return installAgents(folder, script)
}
