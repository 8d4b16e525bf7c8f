import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { buildSync } from 'esbuild'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'

const folder = mkdtempSync(join(tmpdir(), 'instance-lock-'))
const program = join(folder, 'contender.mjs')
const running = new Set<ChildProcess>()

beforeAll(() => {
  buildSync({
    stdin: {
      resolveDir: import.meta.dirname,
      contents: `
        import { InstanceLock } from './instance-lock.ts'
        const lock = new InstanceLock(process.argv[2])
        process.stdin.on('data', async text => {
          if (String(text) === 'end') return lock.ending()
          const start = Date.now()
          const won = await lock.take(() => console.log('shown'))
          console.log(won ? 'won' : 'lost ' + (Date.now() - start))
          if (!won) process.exit()
        })
        console.log('ready')`,
    },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: program,
  })
})

afterEach(() => {
  for (const child of running) child.kill('SIGKILL')
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

async function contender(dataFolder: string) {
  const child = spawn(process.execPath, [program, dataFolder], { stdio: ['pipe', 'pipe', 'inherit'] })
  running.add(child)
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]()
  const next = async () => String((await lines.next()).value)
  expect(await next()).toBe('ready')
  const gone = new Promise<void>((resolve) => {
    child.once('exit', () => {
      running.delete(child)
      resolve()
    })
  })
  return {
    next,
    say: (text: string) => child.stdin.write(text),
    kill() {
      child.kill('SIGKILL')
      return gone
    },
  }
}

test('starts at the same moment give exactly one winner, also over what a killed one left', async () => {
  const dataFolder = join(folder, 'race')
  for (let round = 0; round < 5; round += 1) {
    const all = await Promise.all(Array.from({ length: 6 }, () => contender(dataFolder)))
    for (const one of all) one.say('take')
    const answers = await Promise.all(
      all.map(async (one) => {
        let answer = await one.next()
        while (answer === 'shown') answer = await one.next()
        return answer
      }),
    )
    expect(answers.filter((answer) => answer === 'won')).toHaveLength(1)
    expect(answers.filter((answer) => answer.startsWith('lost'))).toHaveLength(5)
    await Promise.all(all.map((one) => one.kill()))
  }
})

test('a later start shows the running one, and learns it at once', async () => {
  // Longer than a socket address may be.
  const dataFolder = join(folder, 'long'.repeat(30))
  const first = await contender(dataFolder)
  first.say('take')
  expect(await first.next()).toBe('won')
  const second = await contender(dataFolder)
  second.say('take')
  const [answer, after] = (await second.next()).split(' ')
  expect(answer).toBe('lost')
  // It would wait 15 seconds for one that ends.
  expect(Number(after)).toBeLessThan(10_000)
  expect(await first.next()).toBe('shown')
})

test('a start while the running one ends waits for it and takes its place', async () => {
  const dataFolder = join(folder, 'ending')
  const first = await contender(dataFolder)
  first.say('take')
  expect(await first.next()).toBe('won')
  first.say('end')
  const second = await contender(dataFolder)
  second.say('take')
  const answer = second.next()
  expect(await Promise.race([answer, new Promise((resolve) => setTimeout(resolve, 900, 'waits'))])).toBe(
    'waits',
  )
  await first.kill()
  expect(await answer).toBe('won')
})

test('other files in the place of the lock do not block a start', async () => {
  const dataFolder = join(folder, 'litter')
  mkdirSync(join(dataFolder, 'instance'), { recursive: true })
  writeFileSync(join(dataFolder, 'instance', '.DS_Store'), '')
  const one = await contender(dataFolder)
  one.say('take')
  expect(await one.next()).toBe('won')
})
