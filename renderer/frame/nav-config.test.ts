/*
 * Checks two decisions of the navigation with plain data and no browser: what the stores item of
 * the menu counts and lists, and which store a page opens with. Small builders fill in the fields
 * that don't matter to a case.
 */
import { expect, test } from 'vitest'
import type { StoreListRow } from '../../shared/stores/store-record'
import type { OrdersSnapshot, StoreCollection } from '../../shared/orders/snapshot'
import { defaultStoreId, type NavContext, navigation } from './nav-config'

/**
 * The given fields come last and win, even when they are undefined, which is how a store not
 * managed by the app is made.
 */
const store = (storeId: string, fields: Partial<StoreListRow> = {}): StoreListRow => ({
  storeId,
  title: storeId,
  marketplaceType: 'naver',
  managedBy: 'app',
  ...fields,
})

const collected = (stores: Pick<StoreCollection, 'storeId' | 'state' | 'ownerclan'>[]): OrdersSnapshot => ({
  running: false,
  lookbackDays: 30,
  orders: [],
  manualOnly: false,
  stores: stores.map((one) => ({ title: one.storeId, ...one })),
})

const item = navigation.flatMap(({ items }) => items).find(({ id }) => id === 'stores')

test('the menu counts each store that needs something once', () => {
  const context: NavContext = {
    newReports: 0,
    orders: [],
    stores: [
      store('a'),
      store('b', { setupIncomplete: true }),
      store('c', { missingInfo: ['오너클랜 계정'] }),
    ],
    connections: new Map([
      ['a', { state: 'logged-in' }],
      ['b', { state: 'logged-out' }],
      ['d', { state: 'logged-in' }],
    ]),
    snapshot: collected([
      { storeId: 'a', state: 'error' },
      { storeId: 'd', state: 'ok', ownerclan: { state: 'error' } },
      { storeId: 'gone', state: 'logged-out' },
      { storeId: 'fine', state: 'ok' },
    ]),
  }
  // b, c, the supplier of d, and a store that is no longer in the list. A live connection outweighs a's old error.
  expect(item?.badge(context)).toBe(4)
  // Only stores of the list become entries, so 'd' and 'gone' add to the count but not here.
  // Nothing is known of the connection of 'c'.
  expect(item?.children?.(context).map(({ storeId, state }) => [storeId, state])).toEqual([
    ['a', 'logged-in'],
    ['b', 'logged-out'],
    ['c', 'unknown'],
  ])
  // Undefined and not 0, so that no number is shown.
  expect(item?.badge({ ...context, stores: [], connections: new Map(), snapshot: undefined })).toBeUndefined()
})

test('a page opens with the remembered store while it is ours, else with the first', () => {
  const stores = [store('web', { managedBy: undefined }), store('a'), store('b', { marketplaceType: 'toss' })]
  // 'web' is remembered but not managed by the app, so it is passed over for 'a'.
  expect(['b', 'web', null].map((remembered) => defaultStoreId(stores, remembered))).toEqual(['b', 'a', 'a'])
  expect(defaultStoreId(stores.slice(0, 1), 'web')).toBeUndefined()
})
