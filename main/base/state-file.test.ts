import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { build } from 'esbuild'
import { afterAll, expect, test } from 'vitest'
import { fakeClock } from './fake-clock'
import {
  addMissing,
  forgetFiles,
  keepState,
  moveAside,
  onFileTrouble,
  readState,
  writeState,
} from './state-file'
import { makeUnreadable } from './fake-unreadable'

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

test('a file that could not be read is not written over before somebody has read it', () => {
  const file = join(folder, 'unread.json')
  writeState(file, [1])
  const heal = makeUnreadable(file)
  expect(readState(file, numbers).state).toBe('unreadable')
  heal()
  expect(() => writeState(file, [2])).toThrow(expect.objectContaining({ code: 'FILE_UNREAD' }))
  expect(readState(file, numbers)).toEqual({ state: 'read', content: [1] })
  writeState(file, [2])
  expect(readState(file, numbers)).toEqual({ state: 'read', content: [2] })
})

test('the next application in this process hears nothing of what the last one could not read', () => {
  const file = join(folder, 'inherited.json')
  writeState(file, [1])
  const heal = makeUnreadable(file)
  readState(file, numbers)
  heal()
  forgetFiles()
  const told: string[] = []
  onFileTrouble((trouble) => told.push(trouble.file))()
  writeState(file, [2])
  expect([told, readState(file, numbers)]).toEqual([[], { state: 'read', content: [2] }])
})

const counts = (json: unknown) => new Map<string, number>(Object.entries(Object(json)))

/** A service that counts things, and keeps the numbers. */
function counter(file: string) {
  const clock = fakeClock()
  const numbers = new Map<string, number>()
  const kept = keepState({
    file,
    clock,
    parse: counts,
    take: (saved) => addMissing(numbers, saved),
    content: () => Object.fromEntries(numbers),
  })
  const set = (name: string, value: number) => {
    numbers.set(name, value)
    return kept.trySave()
  }
  return { clock, kept, numbers, set }
}

test('what a service has kept is read late rather than lost, and newer values stay', async () => {
  const file = join(folder, 'late.json')
  writeState(file, { a: 1, b: 1 })
  const heal = makeUnreadable(file)
  const { clock, kept, numbers, set } = counter(file)
  expect([kept.unread, set('b', 2), set('c', 2)]).toEqual([true, false, false])
  expect(() => kept.save()).toThrow()
  await clock.advance(10_000)
  expect(kept.unread).toBe(true)
  heal()
  await clock.advance(60_000)
  expect([kept.unread, clock.pending()]).toEqual([false, 0])
  expect(Object.fromEntries(numbers)).toEqual({ a: 1, b: 2, c: 2 })
  // Nobody has to change anything for the values of the meantime to be saved.
  expect(readState(file, counts)).toEqual({ state: 'read', content: numbers })
})

test('a file is written again when something has changed in it, or when it has gone', () => {
  const file = join(folder, 'same.json')
  const { set } = counter(file)
  const after = (work: () => void) => (work(), existsSync(file) && statSync(file).ino)
  const first = after(() => set('a', 1))
  expect(after(() => set('a', 1))).toBe(first)
  expect(after(() => set('a', 2))).not.toBe(first)
  expect(after(() => (rmSync(file), set('a', 2)))).toBeTruthy()
})

test('a damaged file is moved aside when it is first replaced', () => {
  const file = join(folder, 'damaged.json')
  writeFileSync(file, '{')
  const { clock, set } = counter(file)
  expect(readFileSync(file, 'utf8')).toBe('{')
  expect([set('a', 1), set('a', 2)]).toEqual([true, true])
  expect(readFileSync(`${file}.corrupt-${clock.now()}`, 'utf8')).toBe('{')
  expect(readState(file, counts)).toEqual({ state: 'read', content: new Map([['a', 2]]) })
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
