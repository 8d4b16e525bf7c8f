import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AgentMemory } from './memory'

/**
 * Puts both programs into a folder, and a login shell that knows only them: a real one would find those of whoever runs
 * this. `script` is the built `main.ts`.
 */
export function installAgents(folder: string, script: string) {
  mkdirSync(folder, { recursive: true })
  const put = (name: string, line: string) => {
    const file = join(folder, name)
    writeFileSync(file, `#!/bin/sh\n${line}\n`, { mode: 0o755 })
    return file
  }
  const memoryOf = (name: string) => join(folder, `${name}.json`)
  const programs = ['claude', 'codex'].map((name) =>
    put(name, `exec '${process.execPath}' '${script}' ${name} '${memoryOf(name)}' "$@"`),
  )
  return {
    /** For the variable `SHELL`. */
    shell: put(
      'login-shell',
      `echo 'Welcome back!'; printf '%s\\n' ${programs.map((file) => `'${file}'`).join(' ')}`,
    ),
    change: (name: 'claude' | 'codex', memory: Partial<AgentMemory>) =>
      writeFileSync(memoryOf(name), JSON.stringify(memory)),
  }
}
