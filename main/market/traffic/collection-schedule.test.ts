import { expect, test } from 'vitest'
import { type CollectionOutcome, CollectionSchedule, storeCollectionFailed } from './collection-schedule'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const outcome = (full: boolean, failedStores = 0, listFailed = false): CollectionOutcome => ({
  full,
  failedStores,
  listFailed,
})

function automaticSchedule() {
  const schedule = new CollectionSchedule(HOUR)
  schedule.setAutomatic(true)
  /** A collection that ends at this minute, and the minute of the next one. */
  const finish = (minute: number, ended: CollectionOutcome) => {
    const { at = Number.NaN, retryAt } = schedule.finish(minute * MINUTE, ended)
    if (retryAt !== undefined) expect(retryAt).toBe(at)
    return { next: at / MINUTE, retries: retryAt !== undefined, full: schedule.fullDue(at) }
  }
  return { schedule, finish }
}

test('a store that keeps failing is tried again and again, and never moves the regular collection', () => {
  const { finish } = automaticSchedule()
  const runs = [finish(0, outcome(true, 1))]
  for (let run = 0; run < 5; run++) {
    const last = runs.at(-1)
    if (last) runs.push(finish(last.next, outcome(last.full, 1)))
  }
  expect(runs.map(({ next }) => next)).toEqual([3, 9, 21, 45, 60, 120])
  expect(runs.map(({ full }) => full)).toEqual([false, false, false, false, true, true])
  expect(finish(70, outcome(false))).toEqual({ next: 120, retries: false, full: true })
  expect(finish(120, outcome(true, 1)).next).toBe(123)
})

test('after a collection that takes long the next one begins earlier', () => {
  const { finish } = automaticSchedule()
  const after = (minute: number) => finish(minute, { ...outcome(true), began: 0 }).next
  expect([1, 20, 90].map(after)).toEqual([61, 70, 95])
})

test('somebody who asks again and again waits no longer for the retry', () => {
  const { schedule, finish } = automaticSchedule()
  const asked = [0, 0.1, 0.3, 3].map((minute) => finish(minute, outcome(true, 1)).next)
  expect(asked).toEqual([3, 3, 3, 9])
  expect(finish(4, outcome(true)).retries).toBe(false)
  expect(finish(5, outcome(false, 1)).next).toBe(8)

  schedule.setAutomatic(false)
  const byHand = [10, 10.1, 10.2, 10.3, 10.4, 10.5, 13].map(
    (minute) => (schedule.finish(minute * MINUTE, outcome(true, 0, true)).at ?? 0) / MINUTE,
  )
  expect(byHand).toEqual([13, 13, 13, 13, 13, 13, 19])
})

test('when the list of stores cannot be read, all of them are tried again soon', () => {
  expect(automaticSchedule().finish(0, outcome(true, 0, true))).toEqual({
    next: 3,
    retries: true,
    full: true,
  })
})

test('without the automatic mode nothing is planned', () => {
  const schedule = new CollectionSchedule(HOUR)
  expect(schedule.finish(0, outcome(true, 1))).toEqual({})
  expect([schedule.setAutomatic(true), schedule.setAutomatic(true)]).toEqual([true, false])
  schedule.finish(0, outcome(true))
  expect([HOUR - 1001, HOUR - 999].map((now) => schedule.fullDue(now))).toEqual([false, true])
  schedule.reset()
  expect([schedule.automatic, schedule.fullDue(0)]).toEqual([false, true])
})

test('after the clock was set back all stores are collected within the hour', () => {
  const { schedule, finish } = automaticSchedule()
  finish(600, outcome(true))
  expect(schedule.fullDue(60 * MINUTE)).toBe(true)
  expect(finish(61, outcome(false)).next).toBe(121)
})

test.each<[Parameters<typeof storeCollectionFailed>[0], boolean]>([
  [{ state: 'error' }, true],
  [{ state: 'logged-out' }, false],
  [{ state: 'ok', ownerclan: { state: 'error', message: '502 Bad Gateway' } }, true],
  [{ state: 'ok', ownerclan: { state: 'error', message: '아이디·비밀번호를 확인하세요.' } }, false],
  [{ state: 'ok', ownerclan: { state: 'error', message: '401 UNAUTHENTICATED' } }, false],
  [{ state: 'ok', ownerclan: { state: 'ok' } }, false],
  [{ state: 'ok', ownerclan: { state: 'ok', truncated: true } }, true],
])('%j is worth another try: %s', (store, worthIt) => expect(storeCollectionFailed(store)).toBe(worthIt))
