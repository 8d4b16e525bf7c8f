import { expect, test } from 'vitest'
import type { StoreCollectionState } from '../../shared/orders/snapshot'
import { onCurrentOrders } from './current-orders'

test.each<[string, StoreCollectionState, boolean, string, boolean?]>([
  ['the marketplace still shows', 'ok', false, 'bought', true],
  ['are known', 'ok', true, 'read, bought'],
  ["can't be read again", 'ok', false, 'read, refused'],
  ['could not be read before', 'error', true, 'read, bought'],
  ['nobody may read', 'logged-out', false, 'refused'],
])('before a purchase, orders that %s', async (_, state, readable, expected, isShown = false) => {
  const events: string[] = []
  const buy = onCurrentOrders(() => ({
    getOrdersSnapshot: () => ({
      running: false,
      lookbackDays: 30,
      stores: [{ storeId: 's', title: '', state }],
      orders: [],
      manualOnly: true,
    }),
    lookAtOrders: async (_storeId, orderNos) => (isShown ? new Set(orderNos) : undefined),
    async readLatestOrders() {
      events.push('read')
      return readable
    },
  }))(async (_storeId, orderNo: string) => void events.push(orderNo))
  await buy('s', 'bought').catch(() => events.push('refused'))
  expect(events.join(', ')).toBe(expected)
})
