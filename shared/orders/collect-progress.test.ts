import { beforeEach, expect, it } from 'vitest'
import { CollectProgressTracker } from './collect-progress'

const store = (storeId: string) => ({ storeId, title: storeId, marketplaceType: 'naver' as const })
const SECOND = 1000
let tracker: CollectProgressTracker

beforeEach(() => {
  tracker = new CollectProgressTracker()
  tracker.begin([store('a'), store('b')], true, 0)
})

const read = (storeId: string, start: number, end: number) => {
  tracker.collecting(storeId, start)
  tracker.result(storeId, 'ok', 3, end)
}

it('answers whether there is anything new to publish', () => {
  expect(tracker.collecting('nobody', 1)).toBe(false)
  expect(tracker.collecting('a', 1)).toBe(true)
  expect(tracker.collecting('a', 2)).toBe(false)
  expect(tracker.result('a', 'logged-out', 0, 3)).toBe(true)
  expect(tracker.result('a', 'ok', 5, 4)).toBe(false)
  expect(tracker.ownerclan()).toBe(true)
  expect(tracker.ownerclan()).toBe(false)
  expect(tracker.collecting('b', 5)).toBe(false)
  expect(tracker.view(5)?.stores.map(({ state }) => state)).toEqual(['error', 'queued'])
})

it('tells the end only when it knows all stores that are left, counting from when reading really began', () => {
  tracker.collecting('a', 0)
  read('a', 10 * SECOND, 40 * SECOND)
  expect(tracker.view(0)?.estimatedEndAt).toBeUndefined()
  read('b', 0, 20 * SECOND)
  tracker.reset()
  tracker.begin([store('a'), store('b')], true, 0)
  expect(tracker.view(0)?.estimatedEndAt).toBe(50 * SECOND)
  tracker.collecting('a', 0)
  expect(tracker.view(40 * SECOND)?.estimatedEndAt).toBe(60 * SECOND)
})

it('closes what a run left open, once', () => {
  const before = tracker.view(0)
  tracker.collecting('a', 1)
  const finished = tracker.finish(5)
  expect(finished).toMatchObject({
    phase: 'done',
    finishedAt: 5,
    stores: [{ state: 'error', finishedAt: 5 }, { state: 'skipped' }],
  })
  expect(tracker.finish(9)).toEqual(finished)
  expect(tracker.running).toBe(false)
  expect(before?.stores[0]?.state).toBe('queued')
  tracker.reset()
  expect(tracker.finish(9)).toBeUndefined()
})
