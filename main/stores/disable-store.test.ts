import { expect, test, vi } from 'vitest'
import { migrateAppSettings } from '../../shared/account/app-settings'
import { disableStore } from './disable-store'

test('automatic orders are turned off for one store, and nothing else changes', () => {
  const setting = { enabled: true, minMarginRate: 7, enabledAt: 1 }
  const settings = {
    ...migrateAppSettings({}, 0),
    autoOrderStores: { one: setting, ['__proto__']: setting, off: { ...setting, enabled: false } },
  }
  const setSettings = vi.fn()
  const store = { getSettings: () => settings, setSettings }
  for (const storeId of ['unknown', 'off', 'constructor']) disableStore(store, storeId)
  expect(setSettings).not.toHaveBeenCalled()
  disableStore(store, 'one')
  expect(setSettings).toHaveBeenCalledWith({
    autoOrderStores: { ...settings.autoOrderStores, one: { ...setting, enabled: false } },
  })
})
