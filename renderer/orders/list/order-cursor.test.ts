import { expect, test } from 'vitest'
import { OrderCursor } from './order-cursor'

const list = (keys: string) => Array.from(keys, (key) => ({ key }))

/** `seen`: the orders that are scrolled into view. All of them stand in the list. */
function cursorIn(keys: string, seen = keys) {
  const cursor = new OrderCursor<{ key: string }>()
  const table = { inView: () => list(seen), isScrolled: () => seen[0] !== keys[0] }
  const go = (step: 1 | -1) => {
    const next = cursor.neighbour(step, table)
    if (next !== undefined) cursor.moveTo(next)
    return cursor.key
  }
  const follow = (now: string, isNews: boolean) => {
    seen = keys = now
    cursor.follow(list(now), list('abcdef'), isNews)
  }
  cursor.follow(list(keys), list('abcdef'), false)
  return { cursor, go, follow }
}

test('the keys go from order to order, and stay at the ends', () => {
  const { go } = cursorIn('abc')
  expect(([1, 1, 1, 1, -1, -1, -1] as const).map(go)).toEqual(Array.from('abccbaa'))
})

test.each([
  ['down, at the first order in view', 'cd', 1, 'c'],
  ['up, at the last order in view', 'cd', -1, 'd'],
  ['up from the top, at the last order of all', 'ab', -1, 'e'],
] as const)('the keys begin %s', (_, seen, step, wanted) => {
  expect(cursorIn('abcde', seen).go(step)).toBe(wanted)
})

test.each([
  ['down, on the one that took its place', 'acd', true, 1, 'c'],
  ['up, on the one above', 'acd', true, -1, 'a'],
  ['past others that left with it', 'ad', true, 1, 'd'],
  ['from the start, when the seller has chosen other orders', 'acd', false, 1, 'a'],
] as const)('after an order has left the list the keys go on %s', (_, now, isNews, step, wanted) => {
  const { cursor, go, follow } = cursorIn('abcd')
  cursor.moveTo({ key: 'b' })
  follow(now, isNews)
  expect(cursor.order).toBeUndefined()
  expect(go(step)).toBe(wanted)
})

test('an order that was opened beside the list stays until it exists no more', () => {
  const { cursor, follow } = cursorIn('abc')
  cursor.moveTo({ key: 'f' }, true)
  follow('ab', true)
  expect(cursor.order).toEqual({ key: 'f' })
  cursor.follow(list('ab'), list('ab'), true)
  expect(cursor.order).toBeUndefined()
})
