import { expect, test } from 'vitest'
import type { AutoOrderSetting, PerStore } from '../../../shared/account/settings-record'
import type { StoreCollection } from '../../../shared/orders/snapshot'
import { type LoginStoreRow, extractOwnerclanErrors, groupLoginTargets } from './login-targets'

const row = (storeId: string, slotId?: string, title = storeId): LoginStoreRow => ({
  storeId,
  title,
  marketplaceType: 'naver',
  slotId,
})

test('accounts come by marketplace, each with its stores', () => {
  const targets = groupLoginTargets([
    { ...row('x', 'same'), marketplaceType: 'st11' },
    { ...row('y', 'same', ''), marketplaceType: 'toss' },
    row('a', '1', '가게'),
    row('new'),
    { ...row('z', 'same', '둘째'), marketplaceType: 'toss' },
  ])
  expect(targets.map(({ key, storeIds, label }) => [key, storeIds, label])).toEqual([
    ['naver:1', ['a'], '네이버 · 가게'],
    ['toss:same', ['y', 'z'], '토스 · y·둘째'],
    ['st11:same', ['x'], '11번가 · x'],
  ])
})

test('only a supplier account that the seller must look at counts as an error', () => {
  const store = (storeId: string, ownerclan: StoreCollection['ownerclan']): StoreCollection => ({
    storeId,
    title: storeId,
    state: 'ok',
    ownerclan,
  })
  const on: AutoOrderSetting = { enabled: true, minMarginRate: 0, enabledAt: 0 }
  const autoOrder: PerStore<AutoOrderSetting> = { needs: on, off: { ...on, enabled: false } }
  const stores = [
    store('wrong', { state: 'error', message: '비밀번호가 틀립니다' }),
    store('slow', { state: 'error', message: 'HTTP 502' }),
    store('needs', { state: 'no-credential' }),
    store('off', { state: 'no-credential' }),
    store('constructor', { state: 'no-credential' }),
    store('fine', { state: 'ok' }),
  ]
  const orders = { running: false, lookbackDays: 30, stores, orders: [], manualOnly: false }
  expect(
    extractOwnerclanErrors(orders, autoOrder).map(({ storeId, message, isMissing }) => [
      storeId,
      message,
      isMissing,
    ]),
  ).toEqual([
    ['wrong', '비밀번호가 틀립니다', undefined],
    ['needs', '오너클랜 접속정보 없음', true],
  ])
})
