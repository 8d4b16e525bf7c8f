/*
 * Checks `areMoves` against pairs of cookies before and after a change.
 */
import { expect, test } from 'vitest'
import type { Cookie } from '../../shell'
import { areMoves } from './cookie-jar'

const cookie = (name: string, value: string, expires?: number): Cookie => ({
  name,
  value,
  domain: 'shop.example',
  hostOnly: true,
  path: '/',
  secure: true,
  httpOnly: true,
  ...(expires !== undefined && { expires }),
})
/**
 * Has the same shape as the result of `CookieJar.update`: removals come first, and a new or
 * vanished cookie gives only one entry.
 */
const change = (before: Cookie | undefined, after: Cookie | undefined) => [
  ...(before ? [{ cookie: before, removed: true }] : []),
  ...(after ? [{ cookie: after, removed: false }] : []),
]

// Expiries 10 and 12 both count as "has an expiry" and so compare as equal, while a missing one
// does not.
test.each([
  ['a later expiry', change(cookie('a', '1', 10), cookie('a', '1', 12)), true],
  ['another value', change(cookie('a', '1', 10), cookie('a', '2', 12)), false],
  ['a cookie that now ends with the browser', change(cookie('a', '1', 10), cookie('a', '1')), false],
  ['a new cookie', change(undefined, cookie('a', '1', 10)), false],
  ['a cookie that is gone', change(cookie('a', '1', 10), undefined), false],
])('%s is worth saving at once unless only a date has moved', (_, changes, expected) => {
  expect(areMoves(changes)).toBe(expected)
})
