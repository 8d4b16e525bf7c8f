/*
 * Drives `CollectionRuns` on a fake clock and checks which stores are read, in which order, and
 * when the next run is planned. `beforeEach` builds a new collector for each test. Its callbacks
 * look at `failed`, `reading` and `isListed` anew on each call, so a test steers later runs by
 * assigning them. The outcome shows in `read` and in `state`, which holds what was shown last.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { HOUR, MINUTE } from '../../shared/base/time'
import { type FakeClock, fakeClock } from '../base/fake-clock'
import { CollectionRuns, type RunState } from './collection-runs'
import type { MarketGovernor } from './traffic/market-governor'
import { unpacedGovernor } from './traffic/unpaced-governor'

const START = MINUTE / 2

let clock: FakeClock
let governor: MarketGovernor
let runs: CollectionRuns
/** What was read: some stores, or all. */
let read: string[]
let failed: string[]
let reading: () => Promise<unknown>
let isListed: boolean
let state: RunState

beforeEach(() => {
  clock = fakeClock()
  read = []
  failed = []
  reading = async () => {}
  isListed = true
  governor = unpacedGovernor(clock)
  runs = new CollectionRuns({
    clock,
    governor,
    priority: 'order',
    intervalMs: HOUR,
    startDelay: () => START,
    async collect(asked) {
      read.push(asked ? [...asked].join(' ') : 'all')
      await reading()
      return isListed
    },
    failedStores: () => failed,
    show: (next) => (state = next),
  })
})
afterEach(() => {
  runs.stop()
  // `stop` has to cancel the timer of the next run too, or it would still be pending here.
  expect(clock.pending()).toBe(0)
})

/**
 * Lets promises that are ready go on without moving the time.
 */
const settle = () => clock.advance(0)

/** Begins to collect by itself, and stays in the middle of the first run until the function is called. */
async function held() {
  runs.setAuto(true)
  runs.start()
  let goOn: (value?: unknown) => void = () => {}
  reading = () => new Promise((resolve) => (goOn = resolve))
  await clock.advance(START)
  return async () => {
    // Set before the held run goes on, since a further pass calls `reading` again and would hang
    // on a new promise.
    reading = async () => {}
    goOn()
    await settle()
  }
}

test('a failed store is tried again at its time, however often others are read before', async () => {
  runs.setAuto(true)
  runs.start()
  failed = ['b']
  await clock.advance(START)
  const { nextRunAt } = state
  for (let time = 0; time < 3; time++) {
    await clock.advance(MINUTE / 2)
    void runs.refresh('a')
  }
  await settle()
  expect(state.nextRunAt).toBe(nextRunAt)
  // Three half minutes have passed since the failure. With these 1.5 minutes the retry of b comes
  // due, at 3 minutes.
  await clock.advance(1.5 * MINUTE)
  expect(read).toEqual(['all', 'a', 'a', 'a', 'b'])
  // It has failed twice now.
  expect(state.nextRunAt).toBe(clock.now() + 6 * MINUTE)
})

test('a store that is read in between puts off no run over all stores', async () => {
  runs.setAuto(true)
  runs.start()
  const first = state.nextRunAt
  await runs.refresh('a')
  expect(state.nextRunAt).toBe(first)
  await clock.advance(START)
  runs.refreshAfterWake(MINUTE)
  await runs.refresh('a')
  await clock.advance(MINUTE)
  expect(read).toEqual(['a', 'all', 'a', 'all'])
})

test('all stores are not read again at once because one was asked for meanwhile', async () => {
  const goOn = await held()
  void runs.refresh('a')
  void runs.refresh('b')
  // Takes b off the requests, as its reading has begun in the present run. Only a is left for the
  // second pass.
  runs.begun('b')
  await goOn()
  expect(read).toEqual(['all', 'a'])
  expect(state.nextRunAt).toBe(clock.now() + HOUR)
})

test('whoever sleeps in the middle of a run reads all stores again after it', async () => {
  const goOn = await held()
  // Plans a run in a minute, but sets no timer while the present one lasts. That one no longer
  // counts as full, so its end doesn't move the plan to an hour later.
  runs.refreshAfterWake(MINUTE)
  void runs.refresh('a')
  await goOn()
  await clock.advance(MINUTE)
  expect(read).toEqual(['all', 'a', 'all'])
  expect(state.nextRunAt).toBe(clock.now() + HOUR)
})

test('a backend that is away for minutes changes no plan, and another computer in between does', async () => {
  runs.setAuto(true)
  runs.start()
  failed = ['b']
  await clock.advance(START)
  const { nextRunAt } = state
  runs.setAuto(false, true)
  expect(state).toMatchObject({ manualOnly: true, nextRunAt: undefined })
  await clock.advance(MINUTE)
  runs.setAuto(true)
  expect(state).toMatchObject({ manualOnly: false, nextRunAt })
  // One of the three minutes until the retry passed while the automatic work was off, so b is read
  // after two more.
  await clock.advance(3 * MINUTE)
  expect(read).toEqual(['all', 'b'])
  failed = []

  // A person reads everything meanwhile.
  runs.setAuto(false, true)
  await runs.refresh()
  runs.setAuto(true)
  expect(state.nextRunAt).toBe(clock.now() + HOUR)

  runs.setAuto(false, true)
  // Without `forNow` the plan is dropped, so the next run comes after the start delay and not
  // after an hour.
  runs.setAuto(false)
  runs.setAuto(true)
  await clock.advance(START)
  expect(read).toEqual(['all', 'b', 'all', 'all'])
})

test('on any computer what was asked for while there was no list of stores follows', async () => {
  runs.start()
  isListed = false
  await runs.refresh('a')
  await clock.advance(3 * MINUTE)
  expect(read).toEqual(['a', 'a'])
  isListed = true
  // Somebody asks for another one before the next try.
  await runs.refresh('b')
  // The pass for b got the list, so the missed a follows as a second pass of the same run, which
  // `refresh` waits for.
  expect(read).toEqual(['a', 'a', 'b', 'a'])
  await clock.advance(HOUR)
  expect(read).toHaveLength(4)

  isListed = false
  // The four readings so far, this one and five retries make ten.
  await runs.refresh()
  await clock.advance(12 * HOUR)
  // It isn't tried for ever.
  expect(read).toHaveLength(10)
})

test('a run never works in the lane of whoever asked for it', async () => {
  const seen: unknown[] = []
  reading = async () => seen.push(governor.currentPriority())
  runs.start()
  // The caller's priority is `product`. The run is detached from it and sets its own, so it must
  // see `order`.
  await governor.run('toss', 'product', 'test', async () => void runs.refresh('a'))
  await settle()
  expect(seen).toEqual(['order'])
})
