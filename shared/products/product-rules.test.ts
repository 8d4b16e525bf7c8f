import { expect, test } from 'vitest'
import { DAY, HOUR, MINUTE } from '../base/time'
import { autoFillRoom } from './keeping/fill'
import { nextRotationAt, rotationDue } from './keeping/rotate'

test.each([
  ['limit', 1000, 3000, 7000, 7000],
  ['count', 1000, 990, 7000, 10],
  ['count', 1000, 1001, 7000, 0],
  ['count', 100, 0, 5, 5],
  ['limit', 1000, 990, undefined, 10],
] as const)(
  '%s %i: with %i products and room for %s, %i are registered',
  (mode, count, current, room, wanted) => {
    expect(autoFillRoom({ mode, count }, current, room)).toBe(wanted)
  },
)

/** By the clock of this computer, as the rule has it. */
const at = (day: number, hour: number, minute = 0) => new Date(2026, 2, day, hour, minute).getTime()
const setting = { enabled: true, intervalDays: 5, count: 50 }

test.each([
  [at(1, 1, 59), 900, undefined, false],
  [at(1, 2), 900, undefined, true],
  [at(1, 5, 59), 900, undefined, true],
  [at(1, 6), 900, undefined, false],
  [at(1, 3), 899, undefined, false],
  [at(5, 5, 59), 900, at(1, 2, 10), false],
  [at(6, 2), 900, at(1, 2, 10), true],
])('at %i after %i idle seconds and a run at %s, a run is due: %s', (now, idleSeconds, lastRunAt, due) => {
  expect(rotationDue({ now, idleSeconds, setting, lastRunAt })).toBe(due)
  expect(rotationDue({ now, idleSeconds, setting: { ...setting, enabled: false }, lastRunAt })).toBe(false)
})

test('the next run is shown as the beginning of its night', () => {
  expect(nextRotationAt(at(1, 3), setting)).toBe(at(1, 2))
  expect(nextRotationAt(at(1, 7), setting)).toBe(at(2, 2))
  expect(nextRotationAt(at(1, 1), setting)).toBe(at(1, 2))
  expect(nextRotationAt(at(2, 12), setting, at(1, 2, 10))).toBe(at(6, 2))
  expect(nextRotationAt(at(1, 3), setting, at(1, 3) - 5 * DAY + 6 * HOUR + MINUTE)).toBe(at(1, 2))
})
