import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { DAY } from '../../../shared/base/time'
import { startOfDay } from '../../../shared/orders/reading/day-ranges'
import { SoldHistories } from './sold-history'

const START = Date.parse('2026-03-15T12:00:00+09:00')
let folder: string
let now: number
let histories: SoldHistories

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'sold-'))
  now = START
  histories = new SoldHistories({ folder, clock: { now: () => now } })
})
afterEach(() => rmSync(folder, { recursive: true }))

/** A whole collection. Returns how many months it looked back. */
async function collect(storeId = 's', codes: readonly string[] = []) {
  const record = histories.begin(storeId)
  record.add(codes)
  let months = 0
  await record.fillGap(async () => {
    months++
  })
  record.finish()
  return months
}

test('the first collection looks back a year, and the next ones only after a gap', async () => {
  expect(await collect('s', ['W1', 'W2'])).toBe(13)
  expect(histories.read('s')).toEqual({
    soldCodes: ['W1', 'W2'],
    coveredFrom: startOfDay('2025-03-15'),
    coveredTo: START,
    lastCollectedAt: START,
    lastCollectionOk: true,
    backfilled: true,
  })
  now += 29 * DAY
  expect(await collect('s', ['W2', 'W3'])).toBe(0)
  now += 31 * DAY
  expect(await collect()).toBe(13)
  expect(histories.read('s')?.soldCodes).toEqual(['W1', 'W2', 'W3'])
})

test('a collection while the clock was ahead hides no gap', async () => {
  now += 365 * DAY
  await collect()
  now = START + 40 * DAY
  expect(await collect()).toBe(13)
})

test('a collection that is under way or was cut short proves nothing', async () => {
  await collect()
  now += 31 * DAY
  const record = histories.begin('s')
  expect(histories.read('s')?.lastCollectionOk).toBe(false)
  let months = 0
  const cutShort = record.fillGap(async () => {
    if (++months === 5) throw new Error('stopped')
  })
  await expect(cutShort).rejects.toThrow('stopped')
  expect(histories.read('s')).toMatchObject({
    coveredFrom: startOfDay('2026-01-01'),
    backfilled: false,
    lastCollectionOk: false,
  })
  expect(await collect()).toBe(13)
})

test('a collection that never began withdraws the proof, and writes nothing for a new store', async () => {
  await collect()
  histories.withdraw('s')
  histories.withdraw('new')
  expect(histories.read('s')).toMatchObject({ lastCollectionOk: false, backfilled: true })
  expect(readdirSync(folder)).toEqual(['s.json'])
})

test('a damaged file is kept beside the new one, and a store id never leaves the folder', async () => {
  await collect('../a:b')
  const file = join(folder, '___a_b.json')
  const damaged = readFileSync(file, 'utf8').replace('"lastCollectionOk":true', '"lastCollectionOk":"true"')
  writeFileSync(file, damaged)
  expect(histories.read('../a:b')).toBeUndefined()
  expect(readFileSync(`${file}.corrupt-${now}`, 'utf8')).toBe(damaged)
  expect(await collect('../a:b')).toBe(13)
})
