import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { SECOND } from '../../shared/base/time'
import { type FakeClock, fakeClock } from '../base/fake-clock'
import { makeUnreadable } from '../base/fake-unreadable'
import { AccountRegistry, type NumberedSlot } from './account-registry'

interface Slot extends NumberedSlot {
  shops: number[]
}

let folder: string
let file: string
let clock: FakeClock

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'account-registry-'))
  file = join(folder, 'sessions.json')
  clock = fakeClock()
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

function open() {
  const registry = new AccountRegistry<Slot>({
    file,
    clock,
    market: 'st11',
    labelled: '11번가 계정',
    complete: (slot, { shops = [] }) => ({ ...slot, shops: Array.isArray(shops) ? shops : [] }),
    shopsOf: ({ shops }) => shops,
  })
  registry.setStores(
    new Map([
      ['a', 7],
      ['b', 7],
      ['c', 8],
      ['none', undefined],
    ]),
  )
  return registry
}

test('a store belongs to the account that has its shop, the chosen or else the latest one', async () => {
  const registry = open()
  const [first, second] = [registry.create(), registry.create()]
  registry.prefer('a', first)
  registry.prefer('none', first)
  // Until an account has the shop, the chosen one counts: its first login may be going on.
  expect(['a', 'b', 'none'].map((id) => registry.get(id)?.label)).toEqual([
    '11번가 계정 1',
    undefined,
    undefined,
  ])
  registry.loggedIn(first, { shops: [7] })
  await clock.advance(SECOND)
  registry.loggedIn(second, { shops: [7, 8] })
  expect(['a', 'b', 'c'].map((id) => registry.get(id))).toEqual([first, second, second])
  expect(registry.stores(second)).toEqual(['b', 'c'])
  registry.loggedIn(first, { shops: [9] })
  expect(registry.get('a')).toBe(second)

  const again = open()
  expect(again.all).toEqual(registry.all)
  expect(again.get('b')?.label).toBe('11번가 계정 2')
  again.remove(first)
  expect(again.create().label).toBe('11번가 계정 1')
  again.removeStore('b')
  expect(again.get('b')).toBeUndefined()
})

test('a file that names a foreign session is not used, and kept', () => {
  const slot = { slotId: 'x', partition: 'persist:naver-x', label: '11번가 계정 1', loggedInAt: 0 }
  const foreign = JSON.stringify({ slots: [slot], preferredSlot: {} })
  writeFileSync(file, foreign)
  const registry = open()
  expect(registry.all).toEqual([])
  registry.create()
  const kept = readdirSync(folder).filter((name) => name.includes('.corrupt-'))
  expect(kept.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([foreign])
})

test('accounts that could not be read at the start are still there afterwards', async () => {
  open().create()
  const giveBack = makeUnreadable(file)
  const registry = open()
  const added = registry.create()
  giveBack()
  await clock.advance(2 * SECOND)
  expect(registry.all).toHaveLength(2)
  expect(open().all.map(({ slotId }) => slotId)).toContain(added.slotId)
})
