import { expect, test } from 'vitest'
import { migrateAppSettings } from '../account/app-settings'
import {
  autoOrderStoresPatch,
  commonValue,
  deriveOrderSettings,
  invoiceStoresPatch,
  mobilePhone,
  orderNoticePolicy,
  phoneStorePatches,
} from './order-settings'
import type { StoreSettingsView } from './store-record'
import { lateAutoOrderPatch, localAutoOrder, newStoreAutoOrderPatch } from './store-switches'

const store = (storeId: string, rest: Partial<StoreSettingsView> = {}): StoreSettingsView => ({
  storeId,
  title: `가게 ${storeId}`,
  marketplaceType: 'naver',
  managedBy: 'app',
  credentials: {},
  ownerclanUserName: 'seller',
  serviceCenterPhone: '02-123-4567',
  hasOwnerclanPassword: true,
  ...rest,
})

test('automatic ordering is off for stores that are not ours, and its margin comes from the best source', () => {
  const settings = migrateAppSettings({
    autoOrderStores: { s1: { enabled: true, minMarginRate: 30, enabledAt: 5 } },
  })
  const read = (storeId: string, rest?: Partial<StoreSettingsView>) =>
    localAutoOrder(settings, store(storeId, rest))
  expect(read('s1')).toEqual({ enabled: true, minMarginRate: 30, enabledAt: 5 })
  expect(read('s1', { managedBy: 'web' }).enabled).toBe(false)
  expect(read('constructor', { minMarginRate: 25 })).toEqual({
    enabled: false,
    minMarginRate: 25,
    enabledAt: 0,
  })
  expect(read('s2', { minMarginRate: 250 }).minMarginRate).toBe(10)
})

test('a new store is switched on once, never against the seller', () => {
  const settings = migrateAppSettings({
    autoOrderStores: { s1: { enabled: false, minMarginRate: 10, enabledAt: 0 } },
  })
  expect(newStoreAutoOrderPatch(settings, store('s1'), 7)).toBeUndefined()
  expect(newStoreAutoOrderPatch(settings, store('s2'), 7)?.autoOrderStores).toEqual({
    ...settings.autoOrderStores,
    s2: { enabled: true, minMarginRate: 10, enabledAt: 7 },
  })
})

test('switching all stores on counts from now only where it was off', () => {
  const settings = migrateAppSettings({
    autoOrderStores: {
      on: { enabled: true, minMarginRate: 10, enabledAt: 5 },
      web: { enabled: true, minMarginRate: 10, enabledAt: 5 },
    },
  })
  const stores = [store('on'), store('off'), store('web', { managedBy: 'web' })]
  const patch = autoOrderStoresPatch(settings, stores, { enabled: true }, 100)
  expect(patch.autoOrderStores).toEqual({
    ...settings.autoOrderStores,
    off: { enabled: true, minMarginRate: 10, enabledAt: 100 },
  })
  expect(() => autoOrderStoresPatch(settings, stores, { minMarginRate: 10.5 })).toThrow(
    '마진율은 0~100 사이의 정수로 입력하세요.',
  )
  expect(invoiceStoresPatch(settings, stores, false)).toEqual({
    autoInvoiceStores: { on: false, off: false },
  })
})

test('automatic ordering needs a supplier account in every store, switching it off does not', () => {
  const stores = [store('s1'), store('s2', { ownerclanUserName: ' ' })]
  expect(() => autoOrderStoresPatch(migrateAppSettings(), stores, { enabled: true })).toThrow(
    new Error('오너클랜 계정을 먼저 스토어 설정에서 입력하세요'),
  )
  expect(
    autoOrderStoresPatch(migrateAppSettings(), stores, { enabled: false }).autoOrderStores,
  ).toHaveProperty('s2')
})

test('the drawer shows one value for all stores, or that they differ', () => {
  expect(commonValue([])).toEqual({ mixed: false })
  expect(commonValue([true, true])).toEqual({ value: true, mixed: false })
  expect(commonValue([true, false])).toEqual({ mixed: true })
  const stores = [store('s1', { phoneNumber: '010-1234-5678' }), store('s2')]
  const view = deriveOrderSettings(stores, migrateAppSettings({ autoInvoiceStores: { s2: false } }))
  expect(view.phone).toEqual({ mixed: true })
  expect(view.autoInvoice).toEqual({ mixed: true })
  expect(view.autoCancel).toEqual({ value: true, mixed: false })
  expect(deriveOrderSettings([store('s1', { managedBy: 'web' })], migrateAppSettings())).toMatchObject({
    supported: [],
    autoOrder: { mixed: false },
  })
})

test.each([
  ['all', 'important', true, true],
  ['all', 'normal', true, true],
  ['important', 'important', true, true],
  ['important', 'normal', true, false],
  ['off', 'important', true, false],
  ['off', 'normal', false, false],
  ['off', undefined, true, true],
] as const)(
  'at level %s a notice of severity %s: inbox %s, popup %s',
  (level, orderSeverity, inbox, popup) => {
    expect(orderNoticePolicy(level, { orderSeverity })).toEqual({ inbox, popup })
  },
)

test('only mobile numbers receive messages', () => {
  for (const phone of ['010-1234-5678', '010-123-4567', '01012345678', ''])
    expect(mobilePhone(` ${phone} `)).toBe(phone)
  for (const phone of ['02-123-4567', '010 1234 5678', '+82-10-1234-5678', '010-1234-56789'])
    expect(() => phoneStorePatches([store('s1')], phone)).toThrow(
      '휴대폰 번호는 숫자와 하이픈으로 10~11자리를 입력하세요.',
    )
})

test('automatic ordering that was turned on while the clock was ahead begins now', () => {
  const hour = 3_600_000
  const at = (enabledAt: number) => ({ enabled: true, minMarginRate: 10, enabledAt })
  const settings = migrateAppSettings({ autoOrderStores: { ahead: at(9 * hour), now: at(hour + 1) } })
  const patch = lateAutoOrderPatch(settings, hour)
  expect(patch?.autoOrderStores).toEqual({ ahead: at(hour), now: at(hour + 1) })
  expect(lateAutoOrderPatch({ ...settings, ...patch }, hour)).toBeUndefined()
})
