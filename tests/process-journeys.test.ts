import { randomBytes } from 'node:crypto'
import { mkdtempSync, openSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { findBrowser } from '../platform/chromium/browser/find-browser.mjs'
import type { DiagnosticsSnapshot } from '../shared/diagnostics/log-record'
import { journeys } from './journey'

const journey = journeys()
const folder = mkdtempSync(join(tmpdir(), 'kovela-processes-'))
afterAll(() => rmSync(folder, { recursive: true }))

/** Writes a script that takes the place of a system program, and returns its path. */
function program(name: string, script: string, place = folder): string {
  const file = join(place, name)
  writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o700 })
  return file
}

/** What the application has written to its console, without the note that every development run begins with. */
const saidIn = (log: string) =>
  readFileSync(log, 'utf8').replace(/^app\.update: .*\(UPDATE_DEV_SKIP\)\n/m, '')

/** The command lines of all processes that have this word in their environment. */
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
    // Prints its version, then hangs until the application that started it is gone.
    const browser = program('slow-browser', '[ "$1" = --version ] && exec echo 200.0.0.0\nexec cat <&3')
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
    // The application learns through gdbus when the computer sleeps. This one never reports anything.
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
    const sentence = `데이터 폴더에 쓸 수 없어 코벨라를 시작하지 못했습니다. 디스크 공간과 폴더 권한을 확인하세요: ${join(file, 'data')}\n`
    expect(readFileSync(log, 'utf8')).toBe(sentence)
    expect(readFileSync(shown, 'utf8')).toContain(sentence)
  },
)

test.runIf(process.platform === 'linux')(
  'without a browser it says in one sentence what is missing, and ends when the person has closed that',
  async () => {
    const log = join(folder, 'browser-log')
    const programs = mkdtempSync(join(folder, 'programs-'))
    const read = join(programs, 'read')
    // Stays open until all services have started, so that they meet an application without a window.
    program('zenity', `/bin/sleep 2\necho "$@" >'${read}'`, programs)
    const environment = { KOVELA_BROWSER: join(folder, 'no-browser'), PATH: programs }
    const application = journey.launch({ standIns: undefined, environment, output: openSync(log, 'w') })
    expect(await application.ended).toBe(1)
    const sentence = 'Chrome, Edge 또는 Chromium을 설치한 뒤 코벨라를 다시 시작해 주세요.\n'
    expect(saidIn(log)).toBe(sentence)
    expect(readFileSync(read, 'utf8')).toContain(sentence)
  },
)

test.runIf(process.platform === 'linux')('a browser that ends at its start is told as well', async () => {
  const told = join(folder, 'told')
  program('zenity', `echo "$@" >'${told}'`)
  const environment = {
    // It ends when all services have started, so that they meet an application without a window.
    KOVELA_BROWSER: program('ending-browser', '[ "$1" = --version ] && exec echo 200.0.0.0\nsleep 3\nexit 1'),
    PATH: `${folder}:${process.env.PATH}`,
  }
  const output = openSync(join(folder, 'ending-log'), 'w')
  expect(await journey.launch({ environment, output }).ended).toBe(1)
  expect(readFileSync(told, 'utf8')).toContain('200.0.0.0: 실행하자마자 종료되었습니다.')
})

test.runIf(process.platform === 'linux')(
  'it outlives its browser, also when that does not start again at once, and logs an error',
  async () => {
    const broken = join(folder, 'broken')
    const real = findBrowser()
    const environment = {
      KOVELA_BROWSER: program('changing-browser', `[ -e '${broken}' ] && exit 1\nexec '${real}' "$@"`),
    }
    const application = await journey.signedIn({ environment })
    writeFileSync(broken, '')
    await application.killBrowser()
    const logs = join(application.dataFolder, 'logs')
    const logged = () => readdirSync(logs).map((name) => readFileSync(join(logs, name), 'utf8'))
    await expect.poll(() => logged().join('')).toContain('WINDOW_NOT_OPENED')
    rmSync(broken)
    const codes = async () => {
      const { data } = await journey.ask<DiagnosticsSnapshot>(application, 'diagnostics.get()')
      return data?.entries.filter(({ level }) => level === 'error').map(({ code }) => code)
    }
    await expect.poll(() => codes().catch(() => [])).toEqual(['BROWSER_DIED', 'WINDOW_NOT_OPENED'])
    expect(await application.quit()).toBe(0)
  },
)

test('quitting while the page still loads ends without an error', async () => {
  const log = join(folder, 'early-log')
  const application = journey.launch({ output: openSync(log, 'w') })
  await application.waitFor('services-ready')
  expect(await application.quit()).toBe(0)
  expect(saidIn(log)).toBe('')
})

test.runIf(process.platform === 'linux').each([
  ['C.UTF-8', 'ko'],
  ['en_US.UTF-8', ''],
])('with the system language %j the browser gets LANGUAGE=%j', async (LANG, expected) => {
  const received = join(folder, 'received')
  const browser = program('listening-browser', `printf "$LANGUAGE" >'${received}'`)
  // It then says that it could not start.
  program('zenity', '')
  const PATH = `${folder}:${process.env.PATH}`
  const environment = { KOVELA_BROWSER: browser, LANG, LANGUAGE: '', LC_ALL: '', LC_MESSAGES: '', PATH }
  await journey.launch({ environment, output: openSync(join(folder, 'no-browser-log'), 'w') }).ended
  expect(readFileSync(received, 'utf8')).toBe(expected)
})

test.runIf(process.platform === 'linux')('an error that nothing catches does not end it', async () => {
  const fail = `process.on('SIGUSR2',()=>{throw(Error('uncaught'))})`
  const environment = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(fail)}` }
  const log = join(folder, 'log')
  const application = journey.launch({ environment, output: openSync(log, 'w') })
  await application.waitFor('page-shown')
  process.kill(application.id ?? 0, 'SIGUSR2')
  expect(await journey.ask(application, 'automation.status()')).toMatchObject({ ok: true })
  expect(await application.quit()).toBe(0)
  expect(readFileSync(log, 'utf8')).toContain('Error: uncaught')
})
