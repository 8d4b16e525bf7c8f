/*
 * Runs `followOrders` against a stubbed `kovela` bridge whose answers are released by hand, so
 * that news can arrive before, during and after a read. The stub must be in place before
 * `followOrders` is called, because that subscribes and reads at once. What the callbacks receive
 * is collected in `shown` and compared in order.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { CollectProgress } from '../../shared/orders/collect-progress-record'
import { type FirstOrders, updatedOrders } from '../../shared/orders/orders-update'
import { someLine } from '../../shared/orders/some-line'
import type { OrdersUpdate } from '../../shared/orders/orders-update'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { followOrders } from './orders-feed'

afterEach(() => vi.unstubAllGlobals())

const lineOf = (orderNo: string) => someLine({ orderNo, productOrderNo: orderNo })
const state = { running: false, lookbackDays: 30, stores: [], manualOnly: false }

test('whatever the page misses or hears too early, it ends with the whole truth', async () => {
  // The state of the main process. `add` moves it on whether or not the page is told.
  let now: FirstOrders = { ...state, number: 1, orders: [lineOf('1')] }
  let tell: (update: OrdersUpdate) => void = () => {}
  // Requests still waiting for an answer, oldest first.
  const answers: (() => void)[] = []
  vi.stubGlobal('kovela', {
    orders: {
      onProgress: () => () => {},
      onUpdated(listener: (update: OrdersUpdate) => void) {
        tell = listener
        return () => {}
      },
      get() {
        // Fixed when the request is made, so an answer given later is as old as its request.
        const data = now
        return new Promise((resolve) => answers.push(() => resolve({ ok: true, data })))
      },
    },
  })
  const shown: string[] = []
  followOrders({
    take: ({ orders }, initial) =>
      shown.push(`${orders.map(({ orderNo }) => orderNo).join(' ')}${initial ? ' (first)' : ''}`),
    progress: () => {},
    failed: expect.unreachable,
  })
  const add = (orderNo: string): OrdersUpdate => {
    const { number = 0, orders } = now
    const update: OrdersUpdate = {
      ...state,
      number: number + 1,
      orders: [[0, orders.length], lineOf(orderNo)],
    }
    now = { ...updatedOrders(now, update), number: number + 1 }
    return update
  }
  const answer = async () => {
    answers.shift()?.()
    // Lets the promise callbacks run, so that the answer is published before the next expectation.
    await new Promise(setImmediate)
  }
  // Told while the first read is pending: the answer holds only order 1, and update 2 is heard
  // again after it.
  tell(add('2'))
  await answer()
  expect(shown).toEqual(['1 (first)', '1 2'])
  // The page is never told of 3. Update 4 then does not follow number 2, which starts a new read,
  // and 5 arrives during that read.
  add('3')
  tell(add('4'))
  tell(add('5'))
  await answer()
  expect(shown.slice(2)).toEqual(['1 2 3 4', '1 2 3 4 5'])
  // Update 5 followed on from the answer, so no third read was needed.
  expect(answers).toEqual([])
})

test('a collection does not seem to go back while the board is being read', async () => {
  const at = (startedAt: number): CollectProgress => ({ startedAt, full: true, phase: 'stores', stores: [] })
  const data = { ...state, number: 1, orders: [], progress: at(1) }
  let goOn: (progress: CollectProgress) => void = () => {}
  let answer = () => {}
  vi.stubGlobal('kovela', {
    orders: {
      onUpdated: () => () => {},
      onProgress(listener: typeof goOn) {
        goOn = listener
        return () => {}
      },
      get: () => new Promise((resolve) => (answer = () => resolve({ ok: true, data }))),
    },
  })
  const shown: (number | undefined)[] = []
  const show = ({ progress }: OrdersSnapshot) => void shown.push(progress?.startedAt)
  const { first } = followOrders({ take: show, progress: show, failed: expect.unreachable })
  // Progress 2 comes while the answer, which still holds progress 1, is on its way. It must be
  // applied again after the answer.
  goOn(at(2))
  answer()
  await first
  expect(shown.at(-1)).toBe(2)
})
