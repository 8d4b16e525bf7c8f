import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import { makeUnreadable } from '../../base/fake-unreadable'
import { buildService } from './build-service'
import { readInstallId } from './app-install'

let folder: string
let file: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kovela-life-'))
  file = join(folder, 'kept')
})
afterEach(() => {
  configureDiagnostics()
  rmSync(folder, { recursive: true })
})

test.each([
  ['an id', ' Office-1\n', 'Office-1'],
  ['65 letters', 'a'.repeat(65), undefined],
  ['an underscore', 'office_1', undefined],
  ['nothing', '', undefined],
  ['no file', undefined, undefined],
])('the install id of a file with %s', (_, content, expected) => {
  if (content !== undefined) writeFileSync(file, content)
  const id = readInstallId(file)
  if (expected === undefined) expect(id).toMatch(/^[0-9a-f-]{36}$/)
  else expect(id).toBe(expected)
  expect(readFileSync(file, 'utf8')).toBe(expected === undefined ? id : content)
  expect(readInstallId(file)).toBe(id)
})

test('an install id that cannot be read stays where it is', () => {
  mkdirSync(file)
  expect(() => readInstallId(file)).toThrow()
  expect(readdirSync(folder)).toEqual(['kept'])
})

test('a file that a service cannot read now stays where it is', () => {
  writeFileSync(file, 'sound')
  const heal = makeUnreadable(file)
  const build = () => readFileSync(file, 'utf8')
  const options = { name: 'inbox', files: [file], clock: { now: () => 7 } }
  expect(buildService({ ...options, build })).toBeUndefined()
  heal()
  let locked = true
  const lockedOnce = () => {
    if (locked) {
      locked = false
      throw new Error('EBUSY')
    }
    return build()
  }
  expect(buildService({ ...options, build: lockedOnce })).toBe('sound')
  expect(readdirSync(folder)).toEqual(['kept'])
})

test('a service that refuses its file is built without it, and the file is kept', () => {
  const log = recordedLog()
  writeFileSync(file, '{')
  const build = () => {
    if (readdirSync(folder).includes('kept')) throw new Error('읽지 못했습니다')
    return 'service'
  }
  expect(buildService({ name: 'inbox', files: [file], clock: { now: () => 7 }, build })).toBe('service')
  expect(readFileSync(`${file}.corrupt-7`, 'utf8')).toBe('{')
  const never = () => {
    throw new Error('다시 읽지 못했습니다')
  }
  expect(
    buildService({ name: 'inbox', files: [file], clock: { now: () => 7 }, build: never }),
  ).toBeUndefined()
  expect(log.map(({ code }) => code)).toEqual([
    'SERVICE_FILE_DAMAGED',
    'SERVICE_FILE_DAMAGED',
    'SERVICE_INIT_FAILED',
  ])
})
