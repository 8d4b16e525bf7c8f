/*
 * Provokes real file failures in a temporary folder and reads back what `FileTroubles` logged
 * about them. The log under test keeps its own file in the same folder, so its failures are
 * reported through the same path as those of the other files. Time comes from one fake clock that
 * all tests share and that is not set back between them.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeClock } from '../base/fake-clock'
import { forgetFiles, readState, writeState } from '../base/state-file'
import { configureDiagnostics } from './diag'
import { Diagnostics } from './logger'
import { FileTroubles } from './file-troubles'

let folder: string
const clock = fakeClock()
let ends: (() => void)[] = []
beforeEach(() => {
  for (const method of ['info', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue()
  folder = mkdtempSync(join(tmpdir(), 'file-troubles-'))
  forgetFiles()
})
// Listeners end before the folder is removed, and `diag` is disconnected, so that a test does not
// log into the one before it.
afterEach(() => {
  for (const end of ends) end()
  ends = []
  configureDiagnostics()
  rmSync(folder, { recursive: true })
})

/**
 * Connects a log and the file watcher as the application would. The returned function takes a new
 * snapshot at each call, so a test can look again after more has failed.
 */
function open() {
  const diagnostics = new Diagnostics({ directory: folder, version: '1', clock })
  configureDiagnostics(diagnostics)
  ends.push(new FileTroubles({ clock, dataFolder: folder }).stop)
  return () =>
    diagnostics
      .snapshot()
      .entries.filter(({ operation }) => operation === 'files')
      .map(({ message }) => message)
}

test('the log names each file that fails, its own included, and quotes none', () => {
  const secrets = join(folder, 'secrets.json')
  for (const file of [secrets, join(folder, 'diagnostics.json')]) writeFileSync(file, 'my-password')
  const messages = open()
  readState(secrets, (json) => json)
  readState(join(folder, 'absent.json'), (json) => json)
  // A folder in the place of the file can't be read as one, which gives `EISDIR`.
  mkdirSync(join(folder, 'catalog', 'store-1.json'), { recursive: true })
  readState(join(folder, 'catalog', 'store-1.json'), (json) => json)
  // The absent file is no trouble and has no line here. For the store's file just `catalog` is
  // named, because everything after the first separator is cut off.
  expect(messages()).toEqual([
    'diagnostics.json 파일이 손상되어 내용을 읽지 못했습니다',
    'secrets.json 파일이 손상되어 내용을 읽지 못했습니다',
    'catalog 파일을 열지 못했습니다 (EISDIR)',
  ])
  expect(readFileSync(join(folder, 'diagnostics.json'), 'utf8')).not.toContain('my-password')
})

test('a disk that stays full is told once an hour, also when the log itself cannot be saved', async () => {
  const messages = open()
  // A folder that is not empty stands where each temporary file would be written, so saving fails
  // for the state and for the log's own file.
  for (const name of ['state.json', 'diagnostics.json']) {
    mkdirSync(join(folder, `${name}.tmp`, 'in the way'), { recursive: true })
  }
  const fail = () => expect(() => writeState(join(folder, 'state.json'), {})).toThrow()
  fail()
  fail()
  await clock.advance(1000)
  // Two failures of `state.json` count once, and the second message is about `diagnostics.json`.
  // An hour later both are due again, which makes four.
  expect(messages()).toHaveLength(2)
  await clock.advance(60 * 60 * 1000)
  fail()
  await clock.advance(1000)
  expect(messages()).toHaveLength(4)
})
