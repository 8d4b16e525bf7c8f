import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { DEFAULT_APP_SETTINGS } from '../../shared/account/app-settings'
import type { AppSettings } from '../../shared/account/settings-record'
import { HOUR } from '../../shared/base/time'
import { fakeClock } from '../base/fake-clock'
import { ClosedStores } from './closed-stores'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'closed-stores-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

/** Returns how often the filling of a store was paused. `listed`: how many products its catalog has now. */
function pausesAfter(
  work: (stores: ClosedStores, pass: (ms: number) => void) => void,
  listed: number,
): number {
  let settings: AppSettings = {
    ...DEFAULT_APP_SETTINGS,
    autoFillStores: { a: { enabled: true, mode: 'limit', count: 1 } },
  }
  let notices = 0
  const clock = fakeClock()
  const stores = new ClosedStores({
    clock,
    file: join(folder, 'store-sizes.json'),
    catalog: { count: () => listed },
    settings: () => settings,
    change: (patch) => (settings = { ...settings, ...patch }),
    notice: () => notices++,
  })
  work(stores, (ms) => clock.setTime(clock.now() + ms))
  expect(settings.autoFillPaused?.a ?? false).toBe(notices > 0)
  return notices
}

test.each([
  ['nearly all', 100, 10, 1],
  ['half of them', 100, 100, 0],
  ['a few of a small store', 8, 0, 0],
])('a store that has lost %s since the last comparison', (_, removed, left, pauses) => {
  expect(pausesAfter((stores) => stores.noteCompared({ storeId: 'a', removed }), left)).toBe(pauses)
})

test.each([
  ['its products are only stopped', [500, 10, 10, 10, 10], 500, 500, 1],
  ['they are hidden, and few are ours', [500, 10, 10, 10, 10], 500, 15, 1],
  ['somebody has deleted them in the center', [500, 10, 10, 10, 10], 0, 500, 1],
  ['its center is busy for an hour', [500, 0, 500, 0, 500], 0, 500, 0],
  ['we have deleted them', [500, 10, 10, 10, 10], 0, 10, 0],
  ['they were stopped long ago', [10, 10, 10, 10, 10], 500, 500, 0],
])('a store that offers few products because %s', (_, offered, total, listed, pauses) => {
  const look = (stores: ClosedStores, pass: (ms: number) => void) => {
    for (const sale of offered) {
      stores.noteCounted('a', { total: Math.max(total, sale), sale, outOfStock: 0 })
      pass(HOUR)
    }
  }
  expect(pausesAfter(look, listed)).toBe(pauses)
})
