// Builds the program of the .app for both processors. Nothing more of it can be tried without a Mac.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildHost } from './mac.mjs'

const folder = mkdtempSync(join(tmpdir(), 'kovela-mac-'))
try {
  for (const cpu of ['arm64', 'x64']) {
    buildHost(cpu, join(folder, cpu))
    console.log(`ok built for ${cpu}`)
  }
} finally {
  rmSync(folder, { recursive: true })
}
