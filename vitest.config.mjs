import { defineConfig } from 'vitest/config'
import { constants } from './tools/constants.mjs'
import { textModulesForVitest } from './tools/text-modules.mjs'

// oxlint-disable-next-line import/no-default-export -- the runner asks for it
export default defineConfig({
  plugins: [textModulesForVitest()],
  define: constants(),
  test: {
    include: ['**/*.test.ts'],
    exclude: ['node_modules', 'out'],
    testTimeout: 20_000,
    hookTimeout: 30_000,
    // What is waited for comes late on a busy machine.
    expect: { poll: { timeout: 10_000 } },
  },
})
