import { expect, test } from 'vitest'
import { DAY, HOUR } from '../../base/time'
import {
  historyComplete,
  historyFloor,
  historyWindows,
  mergeSoldWindow,
  resumableHistory,
  type SoldHistory,
} from './sold-history'

const now = Date.parse('2026-01-10T10:00:00+09:00')
const floor = historyFloor(now)

/** Reads all that is missing, as the application does. */
function readOn(
  history: SoldHistory | undefined,
  at = now,
  orders: { productNo: string; orderedAt: number }[] = [],
) {
  let known = resumableHistory(history, 'mine', at)
  const windows = historyWindows(known, at)
  for (const window of windows) {
    known = mergeSoldWindow(known, { ...window, accountId: 'mine', startedAt: at, orders })
  }
  if (known === undefined) throw new Error('nothing was read')
  return { history: known, windows }
}

test('two years are read in parts that the center accepts, without a gap', () => {
  const { history, windows } = readOn(undefined)
  expect(windows).toHaveLength(5)
  expect(windows.every(({ from, to }) => to - from <= 180 * DAY)).toBe(true)
  expect(windows.slice(1).map(({ from }) => from)).toEqual(windows.slice(0, -1).map(({ to }) => to))
  expect(history).toMatchObject({ coveredFrom: floor, coveredTo: now })
  expect(historyComplete(history, 'mine', now)).toBe(true)
  expect(historyComplete(history, 'other', now)).toBe(false)
  expect(historyComplete(history, 'mine', now + 1)).toBe(false)
})

test('later only the last day is read again, and nothing that sold is forgotten', () => {
  const first = readOn(undefined, now, [{ productNo: '9', orderedAt: 5 }]).history
  const { history, windows } = readOn(first, now + HOUR, [
    { productNo: '9', orderedAt: 3 },
    { productNo: 'x9', orderedAt: 7 },
  ])
  // Until tomorrow, because the clock may be behind.
  expect(windows).toEqual([{ from: now - DAY, to: now + HOUR + DAY }])
  expect(history.products).toEqual(new Map([['9', 5]]))
  expect(historyComplete(history, 'mine', now + HOUR)).toBe(true)
})

test.each<[string, Partial<SoldHistory>, Map<string, number>]>([
  ['of another account', { accountId: 'other' }, new Map()],
  ['written while the clock was ahead', { coveredTo: now + DAY }, new Map([['9', 5]])],
  ['that ended years ago', { coveredTo: floor - 100 * DAY }, new Map([['9', 5]])],
])('a history %s is read whole again', (_name, change, products) => {
  const old = { accountId: 'mine', coveredFrom: floor, coveredTo: now, products: new Map([['9', 5]]) }
  const { history, windows } = readOn({ ...old, ...change })
  expect(windows[0]?.from).toBe(floor)
  expect(history).toEqual({ accountId: 'mine', coveredFrom: floor, coveredTo: now, products })
})

test('a reading that broke off does not count', () => {
  const [window] = historyWindows(undefined, now)
  const first = { accountId: 'mine', startedAt: now, orders: [], ...(window ?? { from: 0, to: 0 }) }
  const partly = mergeSoldWindow(undefined, first)
  expect(historyComplete(partly, 'mine', now)).toBe(false)
  expect(readOn(partly).windows[0]?.from).toBe(partly.coveredTo - DAY)
})
