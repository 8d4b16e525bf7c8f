import { expect, test } from 'vitest'
import { HOUR, MINUTE } from '../../shared/base/time'
import type { StoreCollectionState } from '../../shared/orders/snapshot'
import { onCurrentOrders } from './current-orders'

test.each<[string, { age: number; state?: StoreCollectionState; readable?: boolean }, string]>([
  ["this hour's", { age: 70 * MINUTE }, 'bought'],
  ["yesterday's", { age: 15 * HOUR }, 'read, bought'],
  ['from before the clock was set back', { age: -HOUR }, 'read, bought'],
  ["yesterday's, and can't be read", { age: 15 * HOUR, readable: false }, 'read, refused'],
  ['not known at all', { age: 15 * HOUR, state: 'error' }, 'bought'],
])('before a purchase, orders that are %s', async (_, { age, state = 'ok', readable = true }, expected) => {
  const events: string[] = []
  const buy = onCurrentOrders({
    clock: { now: () => 20 * HOUR },
    orders: () => ({
      getOrdersSnapshot: () => ({
        running: false,
        lookbackDays: 30,
        stores: [{ storeId: 's', title: '', state, collectedAt: 20 * HOUR - age }],
        orders: [],
        manualOnly: true,
      }),
      async refreshStoreOrdersAndWait() {
        events.push('read')
        return readable
      },
    }),
  })(async (_storeId, orderNo: string) => void events.push(orderNo))
  await buy('s', 'bought').catch(() => events.push('refused'))
  expect(events.join(', ')).toBe(expected)
})
