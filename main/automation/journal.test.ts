import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { fakeClock } from '../base/fake-clock'
import { Journal } from './journal'

interface Row {
  name: string
  state: string
}
const text = (value: unknown): value is string => typeof value === 'string'

test('what changes together reaches the disk at once, or not at all', () => {
  const folder = mkdtempSync(join(tmpdir(), 'journal-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'journal.json')
  const journal = new Journal<Row>({
    file,
    clock: fakeClock(0),
    keyOf: ({ name }) => name,
    fields: { name: text, state: text },
    standIn: (known) => known,
    repair: (row) => row,
    unreadable: '',
  })
  const saved = (): Row[] => JSON.parse(readFileSync(file, 'utf8'))
  const change = (state: string) => () => {
    for (const row of journal.list()) journal.change(row, { state })
    expect(saved()).not.toContainEqual(expect.objectContaining({ state }))
  }
  journal.write({ name: 'a', state: 'new' }, { name: 'b', state: 'new' })
  journal.together(change('told'))
  expect(saved().map(({ state }) => state)).toEqual(['told', 'told'])

  mkdirSync(`${file}.tmp`)
  expect(() => journal.together(change('lost'))).toThrow()
  expect(journal.list()).toEqual(saved())
})
