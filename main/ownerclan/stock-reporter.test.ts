/*
 * Runs `StockReporter` against an outbox file in a temporary folder, with a fake clock and a
 * mocked `post`, so that waiting times and restarts can be played through at once. The cases cover
 * merging of equal reports, the growing waits, the meaning of status codes and a change of seller
 * in the middle of a retry.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DAY, HOUR, MINUTE } from '../../shared/base/time'
import { KovelaApiError } from '../account/kovela-request'
import { Emitter } from '../base/events'
import { fakeClock } from '../base/fake-clock'
import { StockReporter, type StockObservation } from './stock-reporter'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'stock-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const clock = fakeClock()
const post = vi.fn<(observation: StockObservation) => Promise<void>>()
// `void` matters: Vitest takes a function returned from `beforeEach` as a cleanup, and the mock is
// a function.
beforeEach(() => void post.mockReset().mockResolvedValue())
/**
 * Calling this twice in a test acts as a restart, since both reporters use the same file.
 */
const start = () => new StockReporter({ file: join(folder, 'outbox.json'), clock, post })
const answered = (status: number) => new KovelaApiError(status, 'X', '')

const report = (...names: string[]): StockObservation => ({
  itemKey: 'W1A2B3C',
  observed: 'option-soldout',
  source: 'app.order',
  options: [{ attributes: names.map((name) => ({ name, value: ' 큰  것' })) }],
})

test('the same report is sent once, however its options are arranged', async () => {
  const reporter = start()
  // The second call comes while the first is still being sent and shares its promise. Order and
  // stray spaces do not count, so ' a' equals 'a'.
  expect(await Promise.all([reporter.report(report('a', 'b')), reporter.report(report('b', ' a'))])).toEqual([
    'reported',
    'reported',
  ])
  expect(post).toHaveBeenCalledTimes(1)
})

test('what cannot be sent waits, longer each time, and for a day at most', async () => {
  post.mockRejectedValue(answered(503))
  expect(await start().report(report('a'))).toBe('pending')
  const reporter = start()
  // The row from the first reporter is already waiting, so nothing is posted here and the count
  // below stays at 1.
  expect(await reporter.report(report('a'))).toBe('pending')
  await clock.advance(4 * MINUTE)
  await reporter.retry()
  expect(post).toHaveBeenCalledTimes(1)
  await clock.advance(MINUTE)
  await reporter.retry()
  expect(post).toHaveBeenCalledTimes(2)
  const [row] = JSON.parse(readFileSync(join(folder, 'outbox.json'), 'utf8'))
  // The second failure doubles the first wait of 5 minutes to 10.
  expect([row.attempts, row.nextAt - clock.now()]).toEqual([2, 10 * MINUTE])
  // Now the row is due, but also older than a day, so it is dropped instead of sent.
  await clock.advance(DAY)
  await reporter.retry()
  expect(post).toHaveBeenCalledTimes(2)
  expect(readFileSync(join(folder, 'outbox.json'), 'utf8')).toBe('[]')
})

test.each([
  [422, 'rejected'],
  [401, 'pending'],
  [404, 'pending'],
  [0, 'pending'],
])('after the status %i a report is %s', async (status, expected) => {
  post.mockRejectedValue(answered(status))
  expect(await start().report(report('a'))).toBe(expected)
})

test('what waits is sent only for the seller whose store it names', async () => {
  const changed = new Emitter()
  const file = { path: join(folder, 'hana.json'), onChanged: changed.on }
  const reporter = new StockReporter({ file, clock, post })
  const signIn = (name: string) => {
    file.path = join(folder, `${name}.json`)
    changed.emit()
  }
  post.mockRejectedValue(answered(503))
  await reporter.report(report('a'))
  await reporter.report(report('b'))
  // Longer than the first wait of 5 minutes, so both rows are due.
  await clock.advance(10 * MINUTE)
  // Another one signs in while the first of the two is on its way again.
  post.mockClear().mockImplementationOnce(async () => {
    signIn('dori')
    throw answered(401)
  })
  await reporter.retry()
  await clock.advance(HOUR)
  await reporter.retry()
  // The second row was due as well, but had left the list with the change of seller.
  expect(post).toHaveBeenCalledTimes(1)
  post.mockResolvedValue()
  signIn('hana')
  await reporter.retry()
  // One post from before, and now both rows of the first seller.
  expect(post).toHaveBeenCalledTimes(3)
})
