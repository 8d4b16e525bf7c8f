import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { build } from 'esbuild'
import { afterAll, expect, test } from 'vitest'
import { moveAside, onFileTrouble, readState, writeState } from './state-file'

const folder = mkdtempSync(join(tmpdir(), 'state-file-'))
afterAll(() => rmSync(folder, { recursive: true }))

const numbers = (json: unknown): number[] => {
  if (Array.isArray(json) && json.every(Number.isFinite)) return json
  throw new Error('Not a list of numbers')
}

test('a file comes back as it was written, and a reader learns why it does not', () => {
  const file = join(folder, 'new/folder/state.json')
  expect(readState(file, numbers)).toEqual({ state: 'absent' })

  writeState(file, [1, 2], { flush: true, flushFolder: true })
  expect(readState(file, numbers)).toEqual({ state: 'read', content: [1, 2] })
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600)

  for (const damage of ['[1,2', '', '{"a":1}']) {
    writeFileSync(file, damage)
    expect(readState(file, numbers).state).toBe('damaged')
  }
  expect(readState(join(folder, 'new'), numbers).state).toBe('unreadable')
})

test('a damaged file is kept under another name, also a second one of the same moment', () => {
  const file = join(folder, 'aside.json')
  const kept = ['one', 'two'].map((content) => {
    writeFileSync(file, content)
    return moveAside(file, 1000)
  })
  expect(kept).toEqual([`${file}.corrupt-1000`, `${file}.corrupt-1001`])
  expect(kept.map((name) => readFileSync(name, 'utf8'))).toEqual(['one', 'two'])
  expect(readState(file, numbers).state).toBe('absent')
})

test('a write that fails leaves the old content and nothing else', () => {
  const file = join(folder, 'full/state.json')
  writeState(file, [1])
  const endless: Record<string, unknown> = {}
  endless.self = endless
  expect(() => writeState(file, endless)).toThrow()
  const halves = () => readdirSync(folder).filter((name) => name.endsWith('.tmp'))
  let whenTold: string[] | undefined
  const stop = onFileTrouble(() => {
    whenTold = halves()
  })
  // A folder cannot be replaced by a file.
  expect(() => writeState(join(folder, 'new'), [2])).toThrow()
  stop()
  expect(readState(file, numbers)).toEqual({ state: 'read', content: [1] })
  // The log needs the space to report that the disk is full.
  expect([whenTold, halves()]).toEqual([[], []])
})

test('a process killed while it writes leaves a whole file, 40 times', async () => {
  const program = join(folder, 'writer.mjs')
  await build({
    stdin: {
      contents: `
        import { writeState } from './state-file'
        const row = (size) => Array.from({ length: size }, () => size)
        writeState(process.argv[2], row(1))
        process.stdout.write('started')
        for (let turn = 0; ; turn++) writeState(process.argv[2], row(turn % 2 ? 20_000 : 60_000))`,
      resolveDir: import.meta.dirname,
    },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: program,
  })
  const lengths = new Set<number>()
  const killMany = async (writer: number) => {
    const file = join(folder, `killed-${writer}.json`)
    for (let time = 0; time < 5; time++) {
      const child = spawn(process.execPath, [program, file], { stdio: ['ignore', 'pipe', 'inherit'] })
      await once(child.stdout, 'data')
      await sleep(Math.random() * 15)
      child.kill('SIGKILL')
      await once(child, 'close')
      const found = readState(file, numbers)
      if (found.state !== 'read') throw new Error(`The file is ${found.state}.`)
      expect(found.content.every((value) => value === found.content.length)).toBe(true)
      lengths.add(found.content.length)
    }
  }
  await Promise.all([0, 1, 2, 3, 4, 5, 6, 7].map(killMany))
  // Otherwise they were all killed before their first write, and the test has shown nothing.
  expect(lengths).toContain(20_000)
  expect(lengths).toContain(60_000)
})
