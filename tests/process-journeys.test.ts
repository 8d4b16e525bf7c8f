import { randomBytes } from 'node:crypto'
import { mkdtempSync, openSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { journeys } from './journey'

const journey = journeys()
const folder = mkdtempSync(join(tmpdir(), 'kovela-processes-'))
afterAll(() => rmSync(folder, { recursive: true }))

/** Writes a program that stands in for one of the system's, and answers where it is. */
function program(name: string, script: string, place = folder): string {
  const file = join(place, name)
  writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o700 })
  return file
}

/** The programs that run with this word in their environment. */
const running = (word: string) =>
  readdirSync('/proc').flatMap((process) => {
    try {
      const [environment, line] = ['environ', 'cmdline'].map((file) =>
        readFileSync(`/proc/${process}/${file}`, 'utf8'),
      )
      return environment?.includes(word) ? [line?.split('\0').slice(0, 2).join(' ')] : []
    } catch {
      return []
    }
  })

test.runIf(process.platform === 'linux')(
  'killed while its browser starts, it leaves nothing behind',
  async () => {
    // It tells its version, and then waits for a first word until its starter is gone.
    const browser = program('slow-browser', '[ "$1" = --version ] && exec echo 1.2.3.4\nexec cat <&3')
    const word = randomBytes(8).toString('hex')
    const application = journey.launch({ environment: { KOVELA_BROWSER: browser, KOVELA_TEST: word } })
    await expect.poll(() => running(word).some((line) => line?.startsWith('cat'))).toBe(true)
    await application.kill()
    await expect.poll(() => running(word)).toEqual([])
  },
)

test.runIf(process.platform === 'linux')(
  'killed while it listens to the system, it leaves nothing behind',
  async () => {
    // It hears of logins through this program; this one has never anything to tell.
    program('gdbus', 'exec sleep 60')
    const word = randomBytes(8).toString('hex')
    const environment = { PATH: `${folder}:${process.env.PATH}`, KOVELA_TEST: word }
    const application = await journey.signedIn({ environment })
    await expect.poll(() => running(word)).toContain('sleep 60')
    await application.kill()
    await expect.poll(() => running(word)).toEqual([])
  },
)

test.runIf(process.platform === 'linux')(
  'without a folder for its data it says so in one sentence, and ends',
  async () => {
    const file = join(folder, 'no-folder')
    const shown = join(folder, 'shown')
    const log = join(folder, 'start-log')
    writeFileSync(file, '')
    program('zenity', `sleep 0.2\necho "$@" >'${shown}'`)
    const application = journey.launch({
      dataFolder: join(file, 'data'),
      standIns: undefined,
      environment: { PATH: `${folder}:${process.env.PATH}` },
      output: openSync(log, 'w'),
    })
    expect(await application.ended).toBe(1)
    const sentence = `데이터 폴더에 쓸 수 없어 코벨라를 시작하지 못했습니다: ${join(file, 'data')}\n`
    expect(readFileSync(log, 'utf8')).toBe(sentence)
    expect(readFileSync(shown, 'utf8')).toContain(sentence)
  },
)

test.runIf(process.platform === 'linux')(
  'without a browser it says in one sentence what is missing, and ends when that was read',
  async () => {
    const log = join(folder, 'browser-log')
    const programs = mkdtempSync(join(folder, 'programs-'))
    const read = join(programs, 'read')
    // Longer than all else takes to be built, which finds no window then.
    program('zenity', `/bin/sleep 2\necho "$@" >'${read}'`, programs)
    const environment = { KOVELA_BROWSER: join(folder, 'no-browser'), PATH: programs }
    const application = journey.launch({ standIns: undefined, environment, output: openSync(log, 'w') })
    expect(await application.ended).toBe(1)
    const sentence = 'Chrome, Edge 또는 Chromium을 설치한 뒤 코벨라를 다시 시작해 주세요.\n'
    expect(readFileSync(log, 'utf8')).toBe(sentence)
    expect(readFileSync(read, 'utf8')).toContain(sentence)
  },
)

test('quitting while the page still loads is an ordinary end', async () => {
  const log = join(folder, 'early-log')
  const application = journey.launch({ output: openSync(log, 'w') })
  await application.told('services-ready')
  expect(await application.quit()).toBe(0)
  expect(readFileSync(log, 'utf8')).toBe('')
})

test.runIf(process.platform === 'linux').each([
  ['C.UTF-8', 'ko'],
  ['en_US.UTF-8', ''],
])('where the system speaks %j the browser is told %j', async (LANG, told) => {
  const heard = join(folder, 'heard')
  const browser = program('listening-browser', `printf "$LANGUAGE" >'${heard}'`)
  const environment = { KOVELA_BROWSER: browser, LANG, LANGUAGE: '', LC_ALL: '', LC_MESSAGES: '' }
  await journey.launch({ environment, output: openSync(join(folder, 'no-browser-log'), 'w') }).ended
  expect(readFileSync(heard, 'utf8')).toBe(told)
})

test.runIf(process.platform === 'linux')('one forgotten failure does not end it', async () => {
  const fail = `process.on('SIGUSR2',()=>{throw(Error('forgotten'))})`
  const environment = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(fail)}` }
  const log = join(folder, 'log')
  const application = journey.launch({ environment, output: openSync(log, 'w') })
  await application.told('page-shown')
  process.kill(application.id ?? 0, 'SIGUSR2')
  expect(await journey.ask(application, 'automation.status()')).toMatchObject({ ok: true })
  expect(await application.quit()).toBe(0)
  expect(readFileSync(log, 'utf8')).toContain('Error: forgotten')
})
