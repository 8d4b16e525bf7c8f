import { expect, test } from 'vitest'
import { migrateAppSettings } from '../account/app-settings'
import {
  distinctTitles,
  centerSetupSaved,
  clampFillCount,
  clampMargin,
  clampRotateCount,
  filterPreConvertedOrders,
  isCalled,
  mergeConvertedSettings,
  missingOperatingInfo,
  preAddNoticeDismissed,
} from './stores'

test('center choices count when they are complete', () => {
  const st11 = {
    sendAddressSeq: 1,
    returnAddressSeq: 2,
    sendCloseTemplateNo: 3,
    returnFee: 0,
    exchangeFee: 0,
  }
  const settings = migrateAppSettings({
    st11Delivery: { s1: st11 },
    tossTemplates: { s1: { deliveryTemplateId: 1 } },
    naverAddresses: { s1: { releaseAddressId: 1, returnAddressId: 1 } },
  })
  expect(centerSetupSaved(settings, 's1', 'st11')).toBe(true)
  expect(centerSetupSaved(settings, 's1', 'toss')).toBe(false)
  expect(centerSetupSaved(settings, 's1', 'naver')).toBe(true)
  expect(centerSetupSaved(settings, 'constructor', 'naver')).toBe(false)
  expect(missingOperatingInfo('  ', true, { marketplaceType: 'naver', saved: false })).toEqual([
    '오너클랜 계정',
    '스마트스토어 출고지·반품지',
  ])
  expect(missingOperatingInfo('seller', true, { marketplaceType: 'naver', saved: true })).toEqual([])
})

test('numbers of the web edition are brought into range', () => {
  expect([clampMargin(12.5), clampMargin(-3), clampMargin('7'), clampMargin(Number.NaN)]).toEqual([
    13, 0, 10, 10,
  ])
  expect([clampFillCount(0), clampRotateCount(9999)]).toEqual([1, 500])
})

test('a store from the web edition starts with automatic ordering, never for orders from before', () => {
  const merged = mergeConvertedSettings(
    migrateAppSettings(),
    '__proto__',
    { autoOrderEnabled: false, minMarginRate: 12.4, autoFillTargetCount: 0 },
    5000,
  )
  expect(Object.entries(merged.autoOrderStores)).toEqual([
    ['__proto__', { enabled: true, minMarginRate: 12, enabledAt: 5000 }],
  ])
  expect(Object.entries(merged.autoFillStores)).toEqual([
    ['__proto__', { enabled: false, mode: 'limit', count: 1 }],
  ])
})

test('what the seller set here before an import stays, but either place may switch ordering on', () => {
  const current = migrateAppSettings({
    autoOrderStores: {
      s1: { enabled: false, minMarginRate: 30, enabledAt: 9000 },
      s2: { enabled: false, minMarginRate: 1, enabledAt: 0 },
    },
    autoRotateStores: { s1: { enabled: false, intervalDays: 3, count: 20 } },
  })
  const merged = mergeConvertedSettings(
    current,
    's1',
    { autoOrderEnabled: true, minMarginRate: 5, autoRotateEnabled: true },
    5000,
  )
  expect(merged.autoOrderStores).toEqual({
    s1: { enabled: true, minMarginRate: 30, enabledAt: 9000 },
    s2: { enabled: false, minMarginRate: 1, enabledAt: 0 },
  })
  expect(merged.autoRotateStores).toEqual({ s1: { enabled: false, intervalDays: 3, count: 20 } })
})

test('only open orders from before the import are left to the seller', () => {
  const line = {
    storeId: 's1',
    paidAt: 99,
    productOrderStatus: 'PAYED',
    ownerclan: { state: 'not-ordered' as const, linkCount: 0 },
  }
  const others = [
    { ...line, paidAt: 100 },
    { ...line, paidAt: undefined },
    { ...line, invoiceNo: '1' },
    { ...line, storeId: 's2' },
    { ...line, productOrderStatus: 'DELIVERING' },
    { ...line, ownerclan: { state: 'ordered' as const, linkCount: 1 } },
    { ...line, claimStatus: 'CANCEL_REQUEST' },
    { ...line, claimStatus: 'ADMIN_CANCEL_DONE' },
    { ...line, claimStatus: 'CANCEL_REQUEST', isPartClaim: true },
  ]
  const open = [
    line,
    { ...line, claimStatus: 'CANCEL_REJECT' },
    { ...line, claimStatus: 'CANCEL_DONE', isPartClaim: true },
  ]
  expect(filterPreConvertedOrders([...open, ...others], new Map([['s1', 100]]))).toEqual(open)
})

test.each([
  [[], ['a'], false],
  [['a'], ['a', 'b'], true],
  [['a', 'c'], ['a', 'b'], false],
])('the notice about %j with %j dismissed stays away: %s', (current, dismissed, expected) => {
  expect(preAddNoticeDismissed(current, dismissed)).toBe(expected)
})

test('stores of the same name are told apart by their marketplace', () => {
  const stores = [
    { title: '새롬상회' },
    { title: '새롬 상회', marketplaceType: 'toss' },
    { title: '도리네', marketplaceType: 'st11' },
  ] as const
  expect(stores.map(distinctTitles(stores))).toEqual([
    '새롬상회 · 스마트스토어',
    '새롬 상회 · 토스쇼핑',
    '도리네',
  ])
})

test.each([
  ['하나생활 마켓', true],
  ['하나생활마켓·토스쇼핑', true],
  ['하나생활 마켓 · 11번가', false],
  ['토스쇼핑', false],
])('a store whose title may name its marketplace is called "%s": %s', (name, expected) => {
  for (const title of ['하나생활 마켓', '하나생활 마켓 · 토스쇼핑']) {
    expect(isCalled({ title, marketplace: 'toss' }, name)).toBe(expected)
  }
})
