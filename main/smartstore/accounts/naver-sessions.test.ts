import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { fakeClock } from '../../base/fake-clock'
import { filesIn } from '../../base/state-file'
import { makeUnreadable } from '../../base/fake-unreadable'
import { NaverSessions } from './naver-sessions'

let dataFolder: string
let now: number
beforeEach(() => {
  dataFolder = mkdtempSync(join(tmpdir(), 'naver-sessions-'))
  now = 10
})
afterEach(() => rmSync(dataFolder, { recursive: true }))

const open = (clock = { ...fakeClock(), now: () => now }) =>
  new NaverSessions({ dataFolder, file: filesIn(dataFolder), clock })
const create = (sessions: NaverSessions, at: number) => {
  now = at
  return sessions.create()
}
const stores = new Map([
  ['s1', 'a1'],
  ['s2', 'a2'],
  ['s3', undefined],
])

test('a store keeps its slot until a check of this run says otherwise', () => {
  const first = open()
  const [old, other] = [create(first, 10), create(first, 20)]
  first.update(old, ['a1', 'a2'], stores)
  first.update(other, ['a9'], stores)
  expect(first.stores(old)).toEqual(['s1', 's2'])

  const later = open()
  const [kept, updated] = later.all
  // Both logins see the store; the one that has it was not asked yet.
  later.update(updated!, ['a1', 'a9'], stores)
  expect(later.get('s1')?.slotId).toBe(old.slotId)
  later.update(kept!, ['a2'], stores)
  expect([later.get('s1')?.slotId, later.get('s2')?.slotId]).toEqual([other.slotId, old.slotId])
  later.logOut(kept!)
  expect([later.get('s2'), later.formerSlot('s2')?.slotId, later.formerSlot('s1')]).toEqual([
    undefined,
    old.slotId,
    undefined,
  ])
})

test('two slots with one login become the newer one, and empty logins stay apart', () => {
  const sessions = open()
  const [older, newer, empty] = [create(sessions, 10), create(sessions, 20), create(sessions, 30)]
  const alsoEmpty = create(sessions, 40)
  sessions.update(older, ['a2', 'a1'], stores)
  sessions.prefer('s1', older)
  expect(sessions.update(newer, ['a1', 'a2'], stores)).toEqual([older])
  expect([sessions.get('s1'), sessions.get('s2'), sessions.successor(older)]).toEqual([newer, newer, newer])
  expect(sessions.label(newer)).toBe('네이버 계정 1 · 스토어 2개')

  expect([...sessions.update(empty, [], stores), ...sessions.update(alsoEmpty, [], stores)]).toEqual([])
  sessions.remove(empty)
  expect(sessions.successor(empty)).toBeUndefined()
})

test('the slot that a person chose holds a store as long as its login had it', () => {
  const first = open()
  const [chosen, other] = [create(first, 10), create(first, 20)]
  first.update(chosen, ['a1'], stores)
  first.update(other, ['a9'], stores)
  first.prefer('s1', chosen)
  const later = open()
  later.update(later.all[1]!, ['a1', 'a2'], stores)
  expect(later.get('s1')?.slotId).toBe(chosen.slotId)
  later.update(later.all[0]!, ['a7'], stores)
  expect(later.get('s1')?.slotId).toBe(other.slotId)
})

test('a slot that never held a login is no account of the next run, which clears it', () => {
  const first = open()
  const [used, unused] = [create(first, 10), create(first, 20)]
  first.update(used, ['a1'], stores)
  expect(first.all).toEqual([used, unused])
  const later = open()
  expect([later.all, later.removed]).toEqual([[used], [unused]])
  later.cleared(unused)
  expect(open().removed).toEqual([])
})

test('takes over the sessions of single stores once, and no path that a store id spells', () => {
  const partitions = join(dataFolder, 'Partitions')
  mkdirSync(join(partitions, 'smartstore-s1'), { recursive: true })
  open().migrate(['s1', 's2', 'x/../smartstore-s1'])
  mkdirSync(join(partitions, 'smartstore-s2'))
  const sessions = open()
  sessions.migrate(['s1', 's2'])
  expect(sessions.all.map(({ partition }) => partition)).toEqual(['persist:smartstore-s1'])
})

test.each(['{', '{}', '{"slots":[{}],"mapping":{}}', '{"slots":[],"mapping":{"s1":1}}', 'null'])(
  'sets the file %s aside and starts empty',
  (content) => {
    writeFileSync(join(dataFolder, 'naver-sessions.json'), content)
    const sessions = open()
    sessions.update(sessions.create(), ['a1'], stores)
    expect(open().all).toHaveLength(1)
    const aside = readdirSync(dataFolder).find((name) => name.includes('.corrupt-'))
    expect(readFileSync(join(dataFolder, aside!), 'utf8')).toBe(content)
  },
)

test('logins that cannot be read for a moment are not forgotten', async () => {
  const first = open()
  const old = create(first, 10)
  first.update(old, ['a1', 'a2'], stores)
  const heal = makeUnreadable(join(dataFolder, 'naver-sessions.json'))
  const clock = fakeClock()
  const sessions = open(clock)
  const added = sessions.create()
  sessions.update(added, ['a2'], stores)
  expect([sessions.get('s1'), sessions.get('s2')]).toEqual([undefined, added])
  heal()
  await clock.advance(1000)
  for (const each of [sessions, open()]) {
    expect([each.get('s1')?.slotId, each.get('s2')?.slotId]).toEqual([old.slotId, added.slotId])
  }
})

test('a full disk keeps no store from its login, and the next change is saved with the last', () => {
  const sessions = open()
  const slot = create(sessions, 10)
  const blocked = join(dataFolder, 'naver-sessions.json.tmp')
  mkdirSync(join(blocked, 'in the way'), { recursive: true })
  sessions.update(slot, ['a1'], stores)
  expect(sessions.get('s1')).toBe(slot)
  rmSync(blocked, { recursive: true })
  sessions.prefer('s2', slot)
  expect(open().stores(slot)).toEqual(['s1', 's2'])
})
