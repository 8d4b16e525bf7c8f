/*
 * These tests use real files in a temporary folder, made anew for each test and removed after it.
 * They check that a usable install id is kept, an unusable one replaced, and an unreadable file
 * left alone, and that a strict service recovers.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeUnreadable } from '../../base/fake-unreadable'
import { readInstallId } from './app-install'
import { strict } from './strict-service'

let folder: string
let file: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kovela-life-'))
  file = join(folder, 'kept')
})
afterEach(() => {
  rmSync(folder, { recursive: true })
})

test.each([
  ['an id', ' Office-1\n', 'Office-1'],
  ['65 letters', 'a'.repeat(65), undefined],
  ['an underscore', 'office_1', undefined],
  ['nothing', '', undefined],
  ['no file', undefined, undefined],
])('the install id of a file with %s', (_, content, expected) => {
  // An empty text still writes a file; only undefined leaves it missing.
  if (content !== undefined) writeFileSync(file, content)
  const id = readInstallId(file)
  if (expected === undefined) expect(id).toMatch(/^[0-9a-f-]{36}$/)
  else expect(id).toBe(expected)
  // A valid id is trimmed for the caller, but its file keeps the blank and the line break.
  // Otherwise the file now holds the new id.
  expect(readFileSync(file, 'utf8')).toBe(expected === undefined ? id : content)
  expect(readInstallId(file)).toBe(id)
})

test('an install id that cannot be read stays where it is', () => {
  // A folder in place of the file makes reading fail with something other than ENOENT, so no new
  // id is written over it.
  mkdirSync(file)
  expect(() => readInstallId(file)).toThrow()
  expect(readdirSync(folder)).toEqual(['kept'])
})

test('a service that needs its file starts as soon as that can be read', () => {
  writeFileSync(file, 'sound')
  const heal = makeUnreadable(file)
  const failures: unknown[] = []
  const service = strict(
    () => readFileSync(file, 'utf8'),
    (error) => failures.push(error),
  )
  // The failed build is reported once and not remembered: after `heal`, the next `get` builds
  // again.
  expect(service.get).toThrow()
  expect([service.built(), failures.length]).toEqual([undefined, 1])
  heal()
  expect([service.get(), service.built()]).toEqual(['sound', 'sound'])
})
