import { mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { DAY, HOUR, MINUTE } from '../../../../shared/base/time'
import { DailyCounts, StoreRests } from './limits'

const START = Date.parse('2026-12-01T23:30:00+09:00')
let folder: string
let now: number
const clock = { now: () => now }

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'limits-'))
  now = START
})
afterEach(() => rmSync(folder, { recursive: true }))

/** As after a start of the application. */
const counts = () => new DailyCounts({ clock, folder, limit: 5 })
const rests = (more: object = {}) => new StoreRests({ clock, folder, ...more })
const fileOf = (storeId: string) => join(folder, `${storeId}.json`)
const write = (text: string, changedAt: number) => {
  writeFileSync(fileOf('s'), text)
  utimesSync(fileOf('s'), changedAt / 1000, changedAt / 1000)
}

test('a product counts for 24 hours, also after a restart', () => {
  const first = counts()
  first.record('s', 3)
  now += HOUR
  expect([first.record('s'), first.left('s'), counts().left('s'), counts().left('other')]).toEqual([
    4, 1, 1, 5,
  ])
  now = START + DAY - 1
  expect(first.count('s')).toBe(4)
  now = START + DAY
  expect([first.count('s'), counts().count('s')]).toEqual([1, 1])
  expect(counts().record('s', 9)).toBe(10)
  expect(counts().left('s')).toBe(0)
  // The clock was set back: those products were not registered in the future.
  now = START
  expect(counts().left('s')).toBe(5)
})

test.each([
  ['the number of today', '{"date":"2026-12-01","count":2}', 2],
  ['the number of another day', '{"date":"2026-11-30","count":2}', 0],
  ['something else', '{"version":2}', 0],
])('a file with %s is understood', (_, text, expected) => {
  write(text, now)
  expect(counts().count('s')).toBe(expected)
})

test('a damaged count may have been the highest, until a day after its last change', () => {
  write('{"times":[', START - HOUR)
  expect([counts().left('s'), counts().left('s')]).toEqual([0, 0])
  expect(readFileSync(`${fileOf('s')}.corrupt-${START}`, 'utf8')).toBe('{"times":[')
  now = START + DAY - HOUR
  expect(counts().left('s')).toBe(5)
})

test('what cannot be written counts all the same', () => {
  const full = new DailyCounts({ clock, folder: join(fileOf('s'), 'no-folder'), limit: 5 })
  write('', now)
  full.record('s', 5)
  expect(full.left('s')).toBe(0)
})

test('a rest ends by itself, also after a restart', () => {
  expect(rests().isOn('s')).toBe(false)
  expect(rests().begin('s')).toBe(START + 30 * MINUTE)
  expect(readFileSync(fileOf('s'), 'utf8')).toBe(String(START + 30 * MINUTE))
  now += 30 * MINUTE - 1
  expect([rests().isOn('s'), rests().isOn('other')]).toEqual([true, false])
  now++
  expect(rests().isOn('s')).toBe(false)
  // The clock had been a day ahead when it began.
  now = START - DAY
  expect(rests().isOn('s')).toBe(false)
})

test('a rest may last until a certain time, and its file name that', () => {
  const untilMidnight = rests({ lasts: DAY, named: true })
  untilMidnight.begin('s', START + 30 * MINUTE)
  expect(readFileSync(fileOf('s'), 'utf8')).toBe(`{"until":${START + 30 * MINUTE}}`)
  expect(rests({ lasts: DAY }).isOn('s')).toBe(true)
  now += 30 * MINUTE
  expect(untilMidnight.isOn('s')).toBe(false)
})

test('a damaged rest lasts no longer than the longest one', () => {
  write('"later"', START - 10 * MINUTE)
  expect(rests().isOn('s')).toBe(true)
  expect(readdirSync(folder)).toHaveLength(2)
  now += 20 * MINUTE
  expect(rests().isOn('s')).toBe(false)
})
