import { expect, test } from 'vitest'
import { migrateAppSettings } from './app-settings'
import {
  applySharedPatch,
  mergePatches,
  pickShared,
  readSharedPatch,
  sharedDiff,
  withShared,
} from './app-settings-sync'

const order = (enabledAt: number) => ({ enabled: true, minMarginRate: 10, enabledAt })

test('a change names the stores that changed, and no others', () => {
  const before = migrateAppSettings({
    theme: 'dark',
    autoInvoiceStores: { a: true, same: true },
    autoOrderStores: { c: order(1), d: order(1), same: order(1) },
  })
  const after = migrateAppSettings({
    theme: 'light',
    autoInvoiceStores: { a: false, b: true, same: true },
    autoOrderStores: { d: order(2), same: { enabledAt: 1, minMarginRate: 10, enabled: true } },
    inquiryQuickReplies: [],
  })
  expect(sharedDiff(before, after)).toEqual({
    inquiryQuickReplies: [],
    autoInvoiceStores: { a: false, b: true },
    autoOrderStores: { c: null, d: order(2) },
  })
  expect(sharedDiff(before, { ...before, theme: 'light', autoLoginStores: { a: false } })).toBeUndefined()
  // A missing map and an empty one mean the same.
  expect(sharedDiff(before, { ...before, autoFillPaused: {} })).toBeUndefined()
})

test('of two changes of one store the later holds', () => {
  const [set, away] = [{ autoCancelStores: { a: true } }, { autoCancelStores: { a: null, b: false } }]
  expect(mergePatches(set, away)).toEqual({ autoCancelStores: { a: null, b: false } })
  expect(mergePatches(away, { ...set, autoInvoiceDefault: false })).toEqual({
    autoInvoiceDefault: false,
    autoCancelStores: { a: true, b: false },
  })
})

test('a change lies on what the backend holds, whatever a store is called', () => {
  const shared = pickShared(migrateAppSettings({ autoCancelStores: { a: true, b: true } }))
  const patch = readSharedPatch(
    JSON.parse(
      '{"autoCancelStores":{"__proto__":false,"a":null,"none":null},"st11Delivery":7,"theme":"dark"}',
    ),
  )
  expect(Object.keys(patch ?? {})).toEqual(['autoCancelStores'])
  const result = applySharedPatch(shared, patch ?? {})
  expect(JSON.stringify(result.autoCancelStores)).toBe('{"b":true,"__proto__":false}')
  expect(Object.keys(shared.autoCancelStores)).toEqual(['a', 'b'])
})

test('the backend cannot change the settings of this computer', () => {
  const sent = { ...pickShared(migrateAppSettings()), autoInvoiceDefault: false, mcpEnabled: true }
  expect(withShared(migrateAppSettings(), sent)).not.toHaveProperty('mcpEnabled')
  expect(withShared(migrateAppSettings(), sent).autoInvoiceDefault).toBe(false)
})
