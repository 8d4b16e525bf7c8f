import { expect, test } from 'vitest'
import { migrateAppSettings } from './app-settings'
import { pickShared, type SharedSettings, type SharedSettingsPatch } from './app-settings-sync'
import { addChanges, changedSince, type SettingPlace, mergeChanges } from './settings-merge'

const order = (enabled: boolean, minMarginRate = 10, enabledAt = 1) => ({ enabled, minMarginRate, enabledAt })
const sharedWith = (settings: Partial<SharedSettings>) => pickShared(migrateAppSettings(settings))

interface Case {
  base?: SharedSettingsPatch
  ours: SharedSettingsPatch
  theirs: Partial<SharedSettings>
  sent?: SharedSettingsPatch
  keptOff?: SettingPlace[]
}

test.each<[string, Case]>([
  [
    'what nobody else has changed is sent',
    {
      base: { autoInvoiceDefault: true },
      ours: { autoInvoiceDefault: false },
      theirs: {},
      sent: { autoInvoiceDefault: false },
    },
  ],
  [
    'a margin leaves the switch as it is now',
    {
      base: { autoOrderStores: { a: order(true) } },
      ours: { autoOrderStores: { a: order(true, 20) } },
      theirs: { autoOrderStores: { a: order(false), b: order(true) } },
      sent: { autoOrderStores: { a: order(false, 20) } },
    },
  ],
  [
    'of a switch that both have changed off counts',
    {
      base: { autoOrderStores: { a: null }, autoCancelStores: { a: null, b: null } },
      ours: { autoOrderStores: { a: order(true, 20, 7) }, autoCancelStores: { a: true, b: false } },
      theirs: { autoOrderStores: { a: order(false) }, autoCancelStores: { a: false, b: true } },
      sent: { autoOrderStores: { a: order(false, 20, 7) }, autoCancelStores: { b: false } },
      keptOff: [
        { key: 'autoCancelStores', storeId: 'a' },
        { key: 'autoOrderStores', storeId: 'a' },
      ],
    },
  ],
  [
    'of two times from which orders are bought the later one counts',
    {
      base: { autoOrderStores: { a: order(false), b: order(false) } },
      ours: { autoOrderStores: { a: order(true, 10, 5), b: order(true, 10, 9) } },
      theirs: { autoOrderStores: { a: order(true, 10, 7), b: order(true, 10, 7) } },
      sent: { autoOrderStores: { b: order(true, 10, 9) } },
    },
  ],
  [
    'a pause is off',
    {
      base: { autoFillPaused: { a: null } },
      ours: { autoFillPaused: { a: false } },
      theirs: { autoFillPaused: { a: true } },
      keptOff: [{ key: 'autoFillPaused', storeId: 'a' }],
    },
  ],
  [
    'other values are those that were changed here',
    {
      base: {
        orderKakaoNotify: 'important',
        autoRotateStores: { a: { enabled: true, intervalDays: 7, count: 5 } },
      },
      ours: {
        orderKakaoNotify: 'all',
        autoRotateStores: { a: { enabled: true, intervalDays: 3, count: 5 } },
      },
      theirs: {
        orderKakaoNotify: 'off',
        autoRotateStores: { a: { enabled: true, intervalDays: 9, count: 6 } },
      },
      sent: { autoRotateStores: { a: { enabled: true, intervalDays: 3, count: 6 } } },
      keptOff: [{ key: 'orderKakaoNotify' }],
    },
  ],
  [
    'of the replies that both have changed none is lost',
    {
      base: { inquiryQuickReplies: ['인사', '배송', '반품'] },
      ours: { inquiryQuickReplies: ['인사', '배송 안내', '반품'] },
      theirs: { inquiryQuickReplies: ['인사', '배송', '휴무'] },
      sent: { inquiryQuickReplies: ['인사', '배송 안내', '휴무'] },
    },
  ],
  [
    'without knowledge of what was there before the change counts',
    {
      ours: { autoCancelStores: { a: true } },
      theirs: { autoCancelStores: { a: false } },
      sent: { autoCancelStores: { a: true } },
    },
  ],
])('%s', (_, { base, ours, theirs, sent, keptOff = [] }) => {
  const merged = mergeChanges(sharedWith(theirs), { pending: ours, base })
  expect(merged.unsent?.pending).toEqual(sent)
  expect(merged.keptOff).toEqual(keptOff)
})

test('a switch that is turned on again while "off" is being sent ends on', () => {
  const off = { pending: { autoCancelDefault: false }, base: { autoCancelDefault: true } }
  const on = { pending: { autoCancelDefault: true }, base: { autoCancelDefault: false } }
  const accepted = sharedWith({ autoCancelDefault: false })
  const left = changedSince(off.pending, addChanges(off, on))
  expect(mergeChanges(accepted, left).unsent?.pending).toEqual({ autoCancelDefault: true })
})

test('what was off all the time can be switched on after a change whose answer was lost', () => {
  const theirs = sharedWith({ autoOrderStores: { a: order(false, 20) } })
  const merged = mergeChanges(theirs, {
    base: { autoOrderStores: { a: order(false) } },
    sent: { autoOrderStores: { a: order(false, 20) } },
    pending: { autoOrderStores: { a: order(true, 20) } },
  })
  expect(merged).toMatchObject({
    unsent: { pending: { autoOrderStores: { a: order(true, 20) } } },
    keptOff: [],
  })
})
