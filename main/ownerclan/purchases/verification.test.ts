import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { fakeClock } from '../../base/fake-clock'
import { OwnerclanVerification } from './verification'

let folder: string
let file: string
const clock = fakeClock(1000)

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'verification-'))
  file = join(folder, 'ownerclan-verification.json')
})
afterEach(() => rmSync(folder, { recursive: true }))

test('a success and a failure take each other’s place, and outlive a restart', () => {
  const record = new OwnerclanVerification({ file, clock })
  record.verified('s1', ' hana ')
  record.failed('__proto__', '401 UNAUTHENTICATED')
  const later = new OwnerclanVerification({ file, clock })
  expect(later.get('s1')).toEqual({ at: 1000, userName: 'hana' })
  expect(later.get('__proto__')).toEqual({ at: 1000, error: '401 UNAUTHENTICATED' })
  later.failed('s1', '아이디 오류')
  expect(later.get('s1')).toEqual({ at: 1000, error: '아이디 오류' })
})

test('what is known already is not written again', () => {
  const record = new OwnerclanVerification({ file, clock })
  record.verified('s1', 'hana')
  writeFileSync(file, 'untouched')
  record.verified('s1', 'hana ')
  expect(readFileSync(file, 'utf8')).toBe('untouched')
})

test.each(['{"s1":{"userName":"hana"},"s2":7}', '[{"at":1}]', '{"s1":'])(
  'nothing is made of %s',
  (content) => {
    writeFileSync(file, content)
    const record = new OwnerclanVerification({ file, clock })
    expect([record.get('s1'), record.get('s2'), record.get('0')]).toEqual([undefined, undefined, undefined])
  },
)
