/*
 * Runs the list against real files in a temporary folder, because what matters is which rows stand
 * in which of its two files. A list is written, then read again through a new one, which knows
 * only what is on the disk. Some tests lay out the files by hand to imitate a write that was cut
 * short or a damaged file.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { GrowingList } from './growing-list'

interface Row {
  name: string
  state: 'done' | 'open'
}

let folder: string
let file: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'growing-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  file = join(folder, 'journal.json')
})

const open = () =>
  new GrowingList<Row>({
    file,
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- this test has written them
    rowIn: (json) => json as Row,
    // `rowIn` accepts everything here, so a call of this would be a mistake and fails the test.
    standIn: (json) => {
      throw new Error(`no row: ${String(json)}`)
    },
    keyOf: ({ name }) => name,
    rests: ({ state }) => state === 'done',
  })
function rowsOf(list: GrowingList<Row>) {
  const reading = list.read()
  return reading.state === 'read' ? reading.content : reading.state
}
const inFile = (name: string): Row[] => JSON.parse(readFileSync(join(folder, name), 'utf8'))
/**
 * More than the 1000 resting rows that make a write move them, so a single `write` fills the
 * second file.
 */
const many = Array.from({ length: 1500 }, (_, index): Row => ({ name: `old ${index}`, state: 'done' }))
const fresh: Row = { name: 'new', state: 'open' }

test('a change writes only what does not rest, and nothing gets lost', () => {
  // As it was left by a version with one file.
  writeFileSync(file, JSON.stringify([...many, fresh]))
  const list = open()
  const rows = rowsOf(list)
  if (typeof rows === 'string') throw new Error(rows)
  expect(rows).toHaveLength(1501)
  list.write(rows)
  expect(inFile('journal.json')).toEqual([fresh])
  const next: Row = { name: 'next', state: 'open' }
  const changed: Row = { name: 'old 7', state: 'open' }
  // The kept rows must be the same objects, as the list knows its older rows by identity; copies
  // would count as recent. Here 1498 of the 1500 older rows are left, and that difference makes
  // the list write the second file again, without "old 7" and "old 8".
  const left = rows.filter(({ name }) => name !== 'old 7' && name !== 'old 8')
  list.write([...left, changed, next])
  expect(inFile('journal.json')).toEqual([fresh, changed, next])
  expect(rowsOf(open())).toEqual([...left, changed, next])
})

test('the newer of two rows counts where the power failed in between', () => {
  writeFileSync(join(folder, 'journal-older.json'), JSON.stringify(many))
  // The row stands in both files, as after a move that stopped between the two writes. The older
  // copy is dropped, which leaves 1499 + 1 rows.
  writeFileSync(file, JSON.stringify([{ name: 'old 3', state: 'open' }]))
  const rows = rowsOf(open())
  expect(rows).toHaveLength(1500)
  expect(rows).toContainEqual({ name: 'old 3', state: 'open' })
})

test('fails when the older rows cannot be read', () => {
  writeFileSync(file, '[]')
  writeFileSync(join(folder, 'journal-older.json'), '[{')
  // The readable newer file is not returned alone: a caller that took it for the whole list would
  // lose the older rows at the next write.
  expect(rowsOf(open())).toBe('damaged')
})

test('a row that could not be written moves nowhere', () => {
  const list = open()
  list.read()
  list.write([fresh])
  // A folder in this place makes the write of `journal.json` fail. The second file is written
  // before it and succeeds, so the 1500 rows are there already and `fresh` still stands in the
  // untouched journal: 1501 in all.
  mkdirSync(`${file}.tmp`)
  expect(() => list.write([...many, fresh])).toThrow()
  rmSync(`${file}.tmp`, { recursive: true })
  expect(rowsOf(open())).toHaveLength(1501)
  // The same list goes on after the failure. It already counts the moved rows as older, so only
  // `fresh` is written now.
  list.write([...many, fresh])
  expect(rowsOf(open())).toEqual([...many, fresh])
})
