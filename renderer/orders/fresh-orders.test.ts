import { expect, test } from 'vitest'
import type { CollectProgress } from '../../shared/orders/collect-progress-record'
import { someLine } from '../../shared/orders/some-line'
import { orderKey } from '../../shared/orders/order-view'
import { freshOrders } from './fresh-orders'

const state = { lookbackDays: 30, manualOnly: false, stores: [] }

const lineOf = (storeId: string, orderNo: string) => someLine({ storeId, orderNo, productOrderNo: orderNo })

test('new orders stay new until all stores are collected again, and old ones never become new', () => {
  const fresh = freshOrders()
  const collected = (collectedAt: number, numbers: string[], full = true, initial = false) => {
    const orders = numbers.map((orderNo) => someLine({ orderNo, productOrderNo: `${orderNo}-1` }))
    const progress: CollectProgress = { startedAt: 1, full, phase: 'done', stores: [] }
    fresh.take({ ...state, running: false, orders, collectedAt, progress }, initial)
    return [...fresh.keys()].map((key) => JSON.parse(key)[1]).join(' ')
  }
  expect(collected(1, ['a'], true, true)).toBe('')
  expect(collected(2, ['a', 'b'])).toBe('b')
  // Single stores, after an order was worked on.
  expect(collected(3, ['a', 'b'], false)).toBe('b')
  expect(collected(4, ['a', 'b', 'c'], false)).toBe('b c')
  // The store cannot be read for a while.
  expect(collected(5, [])).toBe('')
  expect(collected(6, ['a', 'b', 'c', 'd'])).toBe('d')
})

test('a window that opens during a collection takes no old order for a new one, and lists what a popup told of', () => {
  const fresh = freshOrders()
  const [old, told, next] = ['old', 'told', 'next'].map((orderNo) =>
    someLine({ orderNo, productOrderNo: orderNo }),
  )
  if (!old || !told || !next) throw new Error('No order')
  fresh.take({ ...state, running: true, orders: [old, told], collectedAt: 1 }, true)
  fresh.add([orderKey(told)])
  expect([...fresh.keys()]).toEqual([orderKey(told)])
  fresh.take({ ...state, running: false, orders: [old, told, next], collectedAt: 2 }, false)
  expect([...fresh.keys()]).toEqual([orderKey(next)])
})

test('what a store has when it is first read is not new, after the start and after its login', () => {
  const fresh = freshOrders()
  const shown = { ...state, running: false, orders: ['a', 'b'].map((orderNo) => lineOf('first', orderNo)) }
  const single: CollectProgress = { startedAt: 1, full: false, phase: 'done', stores: [] }
  fresh.take({ ...shown, orders: [] }, true)
  fresh.take({ ...shown, collectedAt: 1 }, false)
  expect([...fresh.keys()]).toEqual([])
  shown.orders.push(lineOf('second', 'c'), lineOf('second', 'd'))
  fresh.take({ ...shown, collectedAt: 2, progress: single }, false)
  expect([...fresh.keys()]).toEqual([])
  const next = lineOf('second', 'e')
  fresh.take({ ...shown, orders: [...shown.orders, next], collectedAt: 3, progress: single }, false)
  expect([...fresh.keys()]).toEqual([orderKey(next)])
})
