import { expect, test } from 'vitest'
import { TickedOrders } from './ticked-orders'

const list = (keys: string) => Array.from(keys, (key) => ({ key }))

test.each([
  ['a filter hides some', 'bcd', 'abcd', false, 'b', 1],
  ['new data take some out of the list', 'bcd', 'abcd', true, 'b', 0],
  ['some exist no more', 'bcd', 'bcd', false, 'b', 0],
] as const)('ticked orders when %s', (_, shown, all, isNews, chosen, unseen) => {
  const ticked = new TickedOrders()
  ticked.follow(list('abcd'), list('abcd'), false)
  ticked.tick(list('ab'), true)
  ticked.follow(list(shown), list(all), isNews)
  expect(ticked.chosen()).toEqual(list(chosen))
  expect(ticked.size - ticked.chosen().length).toBe(unseen)
})

test('the tick of a hidden order outlasts new data, and ends when its store can’t be read', () => {
  const ticked = new TickedOrders()
  ticked.follow(list('ab'), list('ab'), false)
  ticked.tick(list('ab'), true)
  ticked.follow(list('b'), list('ab'), false)
  ticked.follow(list('b'), list('ab'), true)
  ticked.follow(list('ab'), list('ab'), false)
  expect(ticked.chosen()).toEqual(list('ab'))
  const earlier = [{ key: 'a', readAt: 1 }, { key: 'b' }]
  ticked.follow(earlier, earlier, true)
  ticked.follow(list('ab'), list('ab'), true)
  expect(ticked.chosen()).toEqual(list('b'))
})
